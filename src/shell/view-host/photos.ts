import { alert } from '../../host/alerts';
import { getMimeType, mime_of } from '../../host/file-names';
import { read_file } from '../../host/files';
import { open_settings } from '../../host/links';
import { requestCameraPermission } from '../../host/permissions';
import type { CameraTarget } from '../../views/widgets/types';

/** Asks for the camera, and says where a refusal can be taken back. */
export async function may_use_camera(): Promise<boolean> {
  if (await requestCameraPermission()) return true;
  alert('Acceso a la cámara.', 'No ha otorgado permisos para el uso de la cámara.', [
    { text: 'Cancelar', style: 'cancel' },
    { text: 'Revisar Permisos', onPress: () => void open_settings() },
  ]);
  return false;
}

/** A phone's photo is known by its path alone; a browser's path holds the photo itself. */
export const type_of_photo = (path: string) => mime_of(path) ?? getMimeType(path, 'image');

/** Puts a photo into the field that asked for it. Answers whether it could be read. */
export async function store_photo({ field, record }: CameraTarget, path: string): Promise<boolean> {
  const type = type_of_photo(path);
  try {
    const { data, size } = await read_file(path);
    void field.set_value({ data, type, readed: true, name: `photo.${type.split('/').pop()}`, size }, record);
    return true;
  } catch (error) {
    console.warn('A photo could not be read', error);
    return false;
  }
}
