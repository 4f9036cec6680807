/*
 * Holds the files of a package in memory together with a linear history. Edits change `files` in
 * place, while each commit keeps its own copy of the whole map, so changes and diffs come from
 * comparing two maps. Commits stand newest first, and going back to an old one adds a new commit
 * on top. Paths given to `read`, `write`, `move` and `remove` pass through `inner_path` before
 * they reach the map.
 */
import { createHash } from 'node:crypto';
import { Refusal, type Values } from '../http.ts';

/** Text, or the bytes of an uploaded file as base64. */
export type Content = string | { mime: string; data: string };
type Tree = Map<string, Content>;

interface Commit {
  sha: string;
  message: string;
  date: string;
  tree: Tree;
}

const text_types = /^(text\/|application\/(json|javascript|xml|x-python)|image\/svg)/;
const text_names = /\.(py|jsx?|tsx?|json|css|html?|md|txt|csv|svg|xml)$/i;

/** Checks a path of a request. Paths that lead out of the package are refused. */
export function inner_path(value: unknown): string {
  const path = String(value ?? '');
  // Empty parts and single dots vanish, so `/a//./b.py` becomes `a/b.py`. A `..` is refused
  // wherever it stands, even in `a/../b.py`, and so is a path with nothing left.
  const parts = path.split('/').filter(part => part && part !== '.');
  if (!parts.length || parts.includes('..')) throw new Refusal(400, `Not a path in this package: ${path}`);
  return parts.join('/');
}

/** Files under version control. */
export class Package {
  readonly files: Tree;
  /**
   * Kept apart from `files`, which can only imply folders that contain something. Commits don't
   * record these folders, and `revert` leaves them alone.
   */
  readonly folders = new Set<string>();
  readonly commits: Commit[] = [];
  /** Further data of some kinds of packages, such as test runs and translations. */
  readonly extra: Values = {};

  constructor(files: { [name: string]: string }) {
    this.files = new Map(Object.entries(files));
    // Gives `last` a value from the start, provided that there is at least one file. Without files
    // there is nothing to commit, and the history stays empty.
    this.commit('First version');
  }

  text(path: string): string {
    // A missing file and a binary one both give empty text. Callers that must tell them apart have
    // to ask `files`.
    const content = this.files.get(path);
    return typeof content === 'string' ? content : '';
  }
  texts(): { [name: string]: string } {
    return Object.fromEntries([...this.files.keys()].map(path => [path, this.text(path)]));
  }

  list() {
    const dirs = new Set(this.folders);
    for (const path of this.files.keys()) {
      const parts = path.split('/');
      // Adds every parent folder: `a/b/c.py` yields `a/b`, then `a`. The loop ends when no part is
      // left, so a file at the top adds nothing.
      while (parts.pop() && parts.length) dirs.add(parts.join('/'));
    }
    return { files: [...this.files.keys()].sort(), dirs: [...dirs].sort(), methods_status: this.status };
  }
  /** "ok", or an error for a file of code whose brackets don't match. */
  get status(): string {
    // One more than the number of signs, which doesn't matter as both sides of the comparison are
    // counted alike.
    const count = (text: string, sign: string) => text.split(sign).length;
    for (const [path, text] of Object.entries(this.texts()))
      if (path.endsWith('.py') && count(text, '(') !== count(text, ')')) return `SyntaxError in ${path}`;
    return 'ok';
  }

  read(given: unknown) {
    const content = this.files.get(inner_path(given));
    if (content === undefined) throw new Refusal(404, 'No such file');
    if (typeof content === 'string') return { content };
    // The size of the decoded bytes, not of the base64 text. Above 1,000,000 bytes, the answer
    // gives the size but leaves out the data.
    const size = Buffer.byteLength(content.data, 'base64');
    const too_large = size > 1_000_000;
    const data_uri = too_large ? undefined : `data:${content.mime};base64,${content.data}`;
    return { binary: true, mime: content.mime, size, too_large, data_uri };
  }

  write(given: unknown, content: unknown, encoding: unknown) {
    const path = inner_path(given);
    if (typeof content !== 'string') throw new Refusal(400, 'A file needs a content');
    if (encoding !== 'base64') this.files.set(path, content);
    else {
      // From `data:text/css;charset=utf-8;base64,QQ==` this takes `text/css` and `QQ==`, skipping
      // the parameters. Content in another form leaves both empty.
      const [, mime = '', data = ''] = /^data:([^;,]*)[^,]*;base64,(.*)$/s.exec(content) ?? [];
      // Either the type or the file name is enough for an upload to be stored as text, which makes
      // it editable and visible to `text`.
      const is_text = text_types.test(mime) || text_names.test(path);
      this.files.set(path, is_text ? Buffer.from(data, 'base64').toString('utf8') : { mime, data });
    }
    return { methods_status: this.status };
  }

  move(from: unknown, to: unknown) {
    const [old_path, new_path] = [inner_path(from), inner_path(to)];
    const content = this.files.get(old_path);
    if (content === undefined) throw new Refusal(400, 'No such file');
    // Deleting before setting keeps the file when both paths are the same. A file that already
    // stands at the new path is replaced.
    this.files.delete(old_path);
    this.files.set(new_path, content);
  }

  remove(given: unknown) {
    if (!this.files.delete(inner_path(given))) throw new Refusal(404, 'No such file');
  }

  get last(): Commit {
    return this.commits[0]!;
  }
  /** Paths that differ from the last commit. */
  get changed(): string[] {
    return changed_paths(this.commits[0]?.tree ?? new Map(), this.files);
  }
  get has_uncommitted(): boolean {
    return this.changed.length > 0;
  }
  commit(message: string): 'ok' | 'nothing_to_commit' {
    if (!this.has_uncommitted) return 'nothing_to_commit';
    const date = new Date().toISOString();
    // The number of commits is part of the hash, so that returning to earlier files with the same
    // message still gives a different `sha`.
    const sha = createHash('sha1')
      .update(JSON.stringify([this.commits.length, message, [...this.files]]))
      .digest('hex');
    // The map must be copied, because later writes change `files` in place and would otherwise
    // alter the history.
    this.commits.unshift({ sha, message, date, tree: new Map(this.files) });
    return 'ok';
  }
  at(sha: unknown): Commit {
    const found = this.commits.find(commit => commit.sha === sha);
    if (!found) throw new Refusal(404, 'No such commit');
    return found;
  }
  revert(sha: unknown) {
    const { tree, message } = this.at(sha);
    // Changes that aren't committed are lost here. If the files end up equal to the last commit,
    // no new commit is made.
    this.files.clear();
    for (const [path, content] of tree) this.files.set(path, content);
    this.commit(`Back to "${message}"`);
  }
  diff(sha: unknown): string {
    const commit = this.at(sha);
    // The next index is the older commit. The first commit has none, so all its files show as
    // added.
    const before = this.commits[this.commits.indexOf(commit) + 1]?.tree ?? new Map();
    const paths = changed_paths(before, commit.tree);
    return paths.map(path => file_diff(path, before.get(path), commit.tree.get(path))).join('');
  }
}

/**
 * Texts compare by value, but binary files by object. Uploading the same bytes again therefore
 * counts as a change, while copying the map for a commit doesn't.
 */
const changed_paths = (before: Tree, after: Tree) =>
  [...new Set([...before.keys(), ...after.keys()])].filter(path => before.get(path) !== after.get(path));

const lines_of = (content: Content | undefined) =>
  content === undefined ? [] : typeof content === 'string' ? content.split('\n') : ['(binary)'];

/** Both versions of a file, from the first line that differs to the last. */
function file_diff(path: string, before: Content | undefined, after: Content | undefined): string {
  const [old_lines, new_lines] = [lines_of(before), lines_of(after)];
  while (old_lines.length && new_lines.length && old_lines.at(-1) === new_lines.at(-1)) {
    old_lines.pop();
    new_lines.pop();
  }
  let same = 0;
  while (same < old_lines.length && old_lines[same] === new_lines[same]) same++;
  const marked = (sign: string, lines: string[]) => lines.slice(same).map(line => `${sign}${line}\n`);
  const place = `@@ line ${same + 1} @@`;
  return `--- ${path}\n+++ ${path}\n${place}\n${marked('-', old_lines).join('')}${marked('+', new_lines).join('')}`;
}
