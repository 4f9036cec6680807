import { runInAction } from 'mobx';
import { type ChatAttachment, type ChatController, DraftFile } from '../../../core';
import { in_background } from '../../../core/session/requests/background';
import { pickAttachment } from './pick-attachment';

/** The files that are already uploaded. */
export const ready_files = (files: readonly DraftFile[]): ChatAttachment[] =>
  files.flatMap(({ id, name, type }) => (id ? [{ id, name, type }] : []));

export const upload_file = (controller: ChatController, file: DraftFile) =>
  in_background(file.upload(source => controller.upload_prompt_attachment(source)));

/** Lets the user pick a file for the next message, and uploads it. */
export async function add_file(controller: ChatController): Promise<void> {
  const { unsent } = controller;
  const source = await pickAttachment().catch(() => undefined);
  if (!source) return;
  const file = new DraftFile(source.name, source.type, source);
  runInAction(() => (unsent.files = [...unsent.files, file]));
  upload_file(controller, file);
}
