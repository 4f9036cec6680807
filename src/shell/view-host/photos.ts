import { shown_record } from '../../../core/records/record/replacing';
import type { Translate } from '../../hooks/translate';
import { getMimeType, mime_of } from '../../host/file-names';
import { requestCameraPermission } from '../../host/permissions';
import { tell_refused_access } from '../../host/refused-access';
import { read_picked_file } from '../../views/widgets/picked-file';
import type { CameraTarget } from '../../views/widgets/types';

/** Asks for permission to use the camera. After a refusal it tells the user where to change that. */
export async function may_use_camera(translate: Translate): Promise<boolean> {
  if (await requestCameraPermission()) return true;
  tell_refused_access(translate, 'Acceso a la cámara.', 'No ha otorgado permisos para el uso de la cámara.');
  return false;
}

/** The MIME type of a photo. On phones `path` is a file path, in browsers a data URL. */
export const type_of_photo = (path: string) => mime_of(path) ?? getMimeType(path, 'image');

/** Puts a photo into the field that asked for it. Returns false if the photo can't be read. */
export async function store_photo({ field, record }: CameraTarget, path: string): Promise<boolean> {
  const type = type_of_photo(path);
  const value = await read_picked_file(path, type, `photo.${type.split('/').pop()}`);
  // The record may have been replaced by a save or reload while the camera was open.
  if (value) field.choose(value, shown_record(record));
  return !!value;
}
