import { useContext, useRef, useState } from 'react';
import { AttachmentCaptureContext } from '../../../core';
import type { PickedFile } from '../../../core/fields/types';
import { shown_record } from '../../../core/records/record/replacing';
import { failed_at_network, succeeded } from '../../../core/session/requests/answers';
import { useTranslate } from '../../hooks/translate';
import { read_file } from '../../host/files';
import { pick_document } from '../../host/pick-file';
import { show_toast, Window } from '../../ui';
import { ImageGallery } from '../../views/widgets/image-gallery';
import { type FileWay, file_ways, name_of_photo } from '../../views/widgets/picked-file';
import { SelectionList } from '../../views/widgets/selection-list';
import { CameraView } from '../camera/camera-view';
import { may_use_camera, type_of_photo } from '../view-host/photos';
import { bridge, type CaptureProps } from './bridge';
import { SendingCard, type SendingFailure } from './sending-card';

type Mode = 'chooser' | 'camera' | 'gallery' | 'file' | 'sending';

async function read(path: string, type: string, name?: string): Promise<PickedFile> {
  const { data, size } = await read_file(path);
  return {
    name: name || `attachment.${type.split('/').pop() || 'bin'}`,
    type,
    data: `data:${type};base64,${data}`,
    size,
  };
}

/** Lets the user take a photo or pick a file for a field, and sends it to the record. */
function AttachmentCapture({ field, record, close }: CaptureProps) {
  const translate = useTranslate();
  const capture = useContext(AttachmentCaptureContext);
  const [mode, set_mode] = useState<Mode>('chooser');
  const [file, set_file] = useState<PickedFile>();
  const [failed, set_failed] = useState<SendingFailure | false>(false);
  /** True after the first press on "Send later": a second one would send the file twice. */
  const is_aside = useRef(false);

  /** Closes the card. The file is sent when the network is back. */
  async function send_later(wanted: PickedFile) {
    if (is_aside.current) return;
    is_aside.current = true;
    close();
    await field.layout_screen!.attachment_handler.put_aside(wanted, record, field.id);
    show_toast({ type: 'info', text: translate('The file is sent as soon as the server can be reached.') });
  }

  async function send(wanted: PickedFile) {
    set_failed(false);
    const is_offline = field.layout_screen!.connection.offline_mode;
    try {
      const answers = await field.add_attachments(record, [wanted], {
        allowed_types: false,
        // When the network fails, `SendingCard` tells the user and offers to send the file later, so the core needn't.
        if_lost: 'caller',
      });
      if (answers.some(failed_at_network)) return set_failed(is_offline ? 'offline' : 'lost');
      if (!answers.length || !answers.every(succeeded)) return set_failed('refused');
    } catch (error) {
      console.warn('An attachment could not be sent', error);
      return set_failed('refused');
    }
    close();
    // Some fields, such as a list of files, show no sign of the files that were added by their menu.
    show_toast({
      type: 'success',
      text: translate('The file is stored. You find it in the same menu.'),
    });
    // If this request fails, only the displayed number of files is outdated.
    shown_record(record)
      .get_resources_count()
      .catch(() => undefined);
  }

  async function uploadFile(path: string, type: string, name?: string) {
    set_mode('sending');
    let picked: PickedFile;
    try {
      picked = await read(path, type, name);
    } catch (error) {
      console.warn('A picked file could not be read', error);
      show_toast({ type: 'error', text: translate('The file could not be read') });
      return close();
    }
    set_file(picked);
    capture.file = picked;
    await send(picked);
  }

  async function choose({ value }: FileWay) {
    if (value === 'select_photo') return set_mode('gallery');
    if (value === 'take_photo') return (await may_use_camera(translate)) && set_mode('camera');
    set_mode('file');
    const picked = await pick_document().catch(() => undefined);
    if (picked) await uploadFile(picked.uri, picked.type, picked.name);
    else close();
  }

  if (mode === 'camera')
    return (
      <Window visible onRequestClose={close}>
        <CameraView
          open
          closeCamera={close}
          onMediaCaptured={({ path }) => void uploadFile(path, type_of_photo(path))}
        />
      </Window>
    );
  if (mode === 'gallery')
    return (
      <ImageGallery
        open
        onRequestClose={close}
        setValue={({ node }) => void uploadFile(node.image.uri, node.type, name_of_photo(node))}
      />
    );
  if (mode === 'sending')
    return (
      <SendingCard
        name={file?.name}
        failed={failed}
        retry={() => file && void send(file)}
        later={() => file && void send_later(file)}
        discard={close}
      />
    );
  return (
    <SelectionList
      open={mode === 'chooser'}
      title={translate('Añadir')}
      options={file_ways(translate)}
      rec_name="text"
      itemCallback={way => void choose(way)}
      onClose={close}
    />
  );
}

export const AttachmentCaptureBridge = bridge(AttachmentCaptureContext, AttachmentCapture);
