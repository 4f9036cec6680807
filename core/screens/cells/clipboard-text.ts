/** A quoted cell may contain anything, with its quotes doubled. A cell that only starts with a quote is plain text. */
const cell = /"((?:[^"]|"")*)"(?=[\t\r\n]|$)|[^\t\r\n]*/y;
const line_break = /\r\n|\n\r|\n|\r/y;

/** Splits text copied from a spreadsheet into cells. Empty lines at the end are dropped. */
export function read_cells(text: string): string[][] {
  const lines: string[][] = [[]];
  let at = 0;
  while (at <= text.length) {
    cell.lastIndex = at;
    const [all = '', quoted] = cell.exec(text) ?? [];
    lines.at(-1)!.push(quoted === undefined ? all : quoted.replaceAll('""', '"'));
    at += all.length;
    line_break.lastIndex = at;
    const end = line_break.exec(text)?.[0];
    if (end) lines.push([]);
    at += end?.length ?? 1;
  }
  while (lines.length && lines.at(-1)!.every(is_blank)) lines.pop();
  return lines;
}

export const is_blank = (text: string) => !text.trim();
