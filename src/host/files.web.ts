import { safe_file_name, without_header } from './file-names';

/** Downloads the file: a browser can't open it in another app. */
export async function save_and_open(name: string, data: string, type?: string): Promise<void> {
  const bytes = Uint8Array.from(atob(without_header(data)), letter => letter.charCodeAt(0));
  const url = URL.createObjectURL(new Blob([bytes], { type: type ?? 'application/octet-stream' }));
  const link = document.createElement('a');
  link.href = url;
  link.download = safe_file_name(name);
  link.click();
  // The browser needs the content for a moment after the click, so free it later.
  setTimeout(() => URL.revokeObjectURL(url), 60_000);
}

/** Downloads belong to the user of the browser. */
export function delete_opened_files() {}

export async function read_file(uri: string): Promise<{ data: string; size: number }> {
  const blob = await (await fetch(uri)).blob();
  const bytes = new Uint8Array(await blob.arrayBuffer());
  let text = '';
  for (let i = 0; i < bytes.length; i += 8192) text += String.fromCharCode(...bytes.subarray(i, i + 8192));
  return { data: btoa(text), size: blob.size };
}
