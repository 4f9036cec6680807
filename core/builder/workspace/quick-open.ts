/*
 * Turns the roots of the index into one flat list of things to open, and ranks that list for a
 * typed query. `list_candidates` yields the roots with their symbols first and the files after
 * them, each with a `haystack` in lower case. `rankCandidates` puts the query in lower case too,
 * scores it against each haystack with `fuzzyScore` and adds the candidate's boost. A blank query
 * keeps the order of the list, so that order is visible to the user.
 */
import { files_of, key_of, label_of, type WorkspaceRootInfo, type WorkspaceSymbol } from './index-tree';
import { type WorkspacePath, type WorkspaceRootKey, wsPath } from './roots';

export interface QuickOpenCandidate {
  type: 'model' | 'package' | 'symbol' | 'file';
  key: WorkspaceRootKey;
  label: string;
  detail: string;
  /** The file to open. Without it, the root's main file is opened. */
  path?: WorkspacePath;
  line?: number;
  /** The text that the query is matched with, in lower case. */
  haystack: string;
  boost?: number;
}

/**
 * The first character starts a word, and so does one that follows a space or a separator such as
 * the dot in "shop.order".
 */
const is_word_start = (text: string, position: number) =>
  position === 0 || /[\s._/:-]/.test(text.charAt(position - 1));

/** How well a text matches a query, both in lower case. Higher is better; -1 is no match. */
export function fuzzyScore(query: string, text: string): number {
  if (!query) return 0;
  const whole = text.indexOf(query);
  // An unbroken match starts from 1000, which keeps it ahead of scattered letters in texts of
  // ordinary length. Each position further right costs 2, and each surplus character 0.1.
  if (whole >= 0)
    return 1000 - 2 * whole - 0.1 * (text.length - query.length) + (is_word_start(text, whole) ? 200 : 0);
  let score = -0.1 * text.length;
  let last = -1;
  let run = 0;
  for (const sign of query) {
    // Takes the first place after the last hit, without going back to look for a better one. In
    // "shop.order", the "o" of "so" is the one at position 2, not the one that starts "order".
    const position = text.indexOf(sign, last + 1);
    if (position < 0) return -1;
    // Neighbouring letters earn more and more: the first of a run adds 5, the second 10, the third
    // 15.
    run = run > 0 && position === last + 1 ? run + 1 : 1;
    score += 10 + 5 * run + (is_word_start(text, position) ? 15 : 0);
    last = position;
  }
  return score;
}

export function rankCandidates(
  candidates: readonly QuickOpenCandidate[],
  query: string | null | undefined,
  limit = 50,
): QuickOpenCandidate[] {
  const wanted = (query ?? '').trim().toLowerCase();
  if (!wanted) return candidates.slice(0, limit);
  const ranked: { candidate: QuickOpenCandidate; total: number }[] = [];
  for (const candidate of candidates) {
    const score = fuzzyScore(wanted, candidate.haystack);
    // The score is tested without the boost. Besides -1 for no match, this drops scattered matches
    // in such long texts that the total falls below zero.
    if (score >= 0) ranked.push({ candidate, total: score + (candidate.boost ?? 0) });
  }
  // The sort is stable, so candidates with equal totals stay in the order of the index.
  ranked.sort((one, other) => other.total - one.total);
  return ranked.slice(0, limit).map(({ candidate }) => candidate);
}

const joined = (separator: string, ...texts: (string | undefined)[]) => texts.filter(Boolean).join(separator);

function* candidates_of(root: WorkspaceRootInfo): Generator<QuickOpenCandidate> {
  const is_model = root.kind === 'model';
  const key = key_of(root);
  const label = label_of(root);
  const { name, alias, model_name, package_kind, main_file } = root;
  yield {
    type: root.kind,
    key,
    label,
    detail: is_model ? joined(' · ', alias, model_name) : `${name} · ${package_kind ?? ''}`,
    haystack: is_model ? joined(' ', label, name, alias, model_name) : `${label} ${name}`,
    boost: 20,
  };
  // With no usable `main_file`, `wsPath` gives the bare root key. It gives null only for an
  // unknown kind or a missing id, which the types rule out.
  const path = wsPath(root.kind, root.id, main_file)!;
  const detail_of = ({ signature = '', kind, is_classmethod }: WorkspaceSymbol) =>
    is_model ? signature + (is_classmethod ? ' · classmethod' : '') : signature || kind;
  for (const symbol of root.symbols ?? []) {
    const own_label = `${label}.${symbol.name}`;
    yield {
      type: 'symbol',
      key,
      label: own_label,
      detail: detail_of(symbol),
      path,
      line: symbol.line,
      haystack: joined(' ', own_label, is_model ? `${alias ?? ''}.${symbol.name}` : '', symbol.name),
    };
  }
}

function* files_in(root: WorkspaceRootInfo): Generator<QuickOpenCandidate> {
  const key = key_of(root);
  const detail = label_of(root);
  for (const path of files_of(root))
    yield { type: 'file', key, label: path, detail, path: `${key}/${path}`, haystack: `${detail}/${path}` };
}

/** Everything that the index lists: models and packages with the symbols of their main files, then the files. */
export function list_candidates(roots: readonly WorkspaceRootInfo[]): QuickOpenCandidate[] {
  const all = [
    ...roots.flatMap(root => [...candidates_of(root)]),
    ...roots.flatMap(root => [...files_in(root)]),
  ];
  // `fuzzyScore` compares letters as they are, so a haystack left in mixed case would miss
  // queries, which arrive in lower case.
  for (const candidate of all) candidate.haystack = candidate.haystack.toLowerCase();
  return all;
}
