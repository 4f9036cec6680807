/*
 * Turns the form members of the view group into a list while `template_pick` is set, then hands
 * the chosen form's id, or the cancellation, back to the screen.
 */
import { observer } from 'mobx-react-lite';
import type { CalendarScreen } from '../../../core/views/calendar/calendar';
import { useTranslate } from '../../hooks/translate';
import { SelectionList } from '../widgets/selection-list';

/** Asks which form to use for a new event, if the view offers several. */
export const TemplateChoice = observer(({ screen }: { screen: CalendarScreen }) => {
  const translate = useTranslate();
  if (!screen.template_pick) return null;
  const members = (screen.view_group_info && screen.view_group_info.members) || [];
  // A member whose route isn't found becomes an empty array, which `flatMap` drops, so the list
  // has no empty rows.
  const forms = members
    .filter(({ type }) => type === 'form')
    .flatMap(({ id }) => screen.connection.getRouteById(id) ?? []);
  return (
    <SelectionList
      open
      title={translate('New event')}
      options={forms}
      rec_name="title"
      onClose={() => screen.cancel_template_pick()}
      itemCallback={form => void screen.pick_event_template(form.id)}
    />
  );
});
