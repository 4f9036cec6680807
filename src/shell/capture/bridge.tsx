import { reaction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { type ComponentType, type Context, useContext, useEffect } from 'react';
import { SessionContext } from '../../../core';
import type { Field } from '../../../core/fields/field/field';
import type { AttachmentCaptureHandler, NoteCaptureHandler } from '../../../core/providers/ui-handlers';
import type { Record } from '../../../core/records/record/record';

export interface CaptureProps {
  field: Field;
  record: Record;
  close(): void;
}

/** Makes a component that shows `Capture` while the core asks for it. Another field or record starts a new one. */
export function bridge<Handler extends AttachmentCaptureHandler | NoteCaptureHandler>(
  context: Context<Handler>,
  Capture: ComponentType<CaptureProps>,
) {
  return observer(() => {
    const handler = useContext(context);
    const connection = useContext(SessionContext);
    // Close at the end of a session, so that the next user can't send what the last one wrote.
    useEffect(
      () =>
        reaction(
          () => connection.status,
          status => status === false && handler.close(),
        ),
      [connection, handler],
    );
    const { active, field, record } = handler;
    if (!active || !field || !record) return null;
    return (
      <Capture key={`${field.id} ${record.id}`} field={field} record={record} close={() => handler.close()} />
    );
  });
}
