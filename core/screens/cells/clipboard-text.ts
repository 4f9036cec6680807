/** A cell in quotes may hold anything; its own quotes are doubled. One that only begins with a quote is plain text. */
const cell = /"((?:[^"]|"")*)"(?=[\t\r\n]|$)|[^\t\r\n]*/y;
const line_break = /\r\n|\n\r|\n|\r/y;

/** The cells of a text that a spreadsheet has put on the clipboard, without the empty lines at its end. */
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
