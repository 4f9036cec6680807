import { compareShallow } from 'mobx';
import { observer } from 'mobx-react-lite';
import { useMemo, useRef } from 'react';
import type { Field as FieldModel } from '../../../core/fields/field/field';
import type { Record } from '../../../core/records/record/record';
import type { SubScreen } from '../../../core/screens/sub-screen';
import { GridHoc, type GridProps } from '../grid/grid';
import type { OpenCamera } from '../widgets/types';
import { FormField } from './form-field';

interface FormGridProps extends Omit<GridProps, 'children' | 'side'> {
  record: Record | false | undefined;
  visible_fields: readonly FieldModel[] | undefined;
  openCamera?: OpenCamera;
}

interface SubGridProps extends Pick<FormGridProps, 'openCamera' | 'remove_extra_height'> {
  sub_screen: SubScreen;
}

/** The fields of a group or of a notebook page, on a grid inside the form's own. */
export const SubGrid = observer(({ sub_screen, ...form }: SubGridProps) => (
  <FormGridHoc
    subgrid
    screen={sub_screen}
    record={sub_screen.active_record}
    visible_fields={sub_screen.get_visible_fields() as readonly FieldModel[]}
    {...form}
  />
));

/** Returns the list of the last render while its members are the same. That keeps the memoised cells. */
function useSameList<T>(list: readonly T[] | undefined): readonly T[] | undefined {
  const former = useRef(list);
  if (!compareShallow(former.current, list)) former.current = list;
  return former.current;
}

/** The fields of a form or of a part of it, on the grid of the view's layout. */
export const FormGridHoc = observer((props: FormGridProps) => {
  const { record, visible_fields, openCamera, remove_extra_height, ...grid } = props;
  const fields = useSameList(visible_fields);
  const cells = useMemo(
    () =>
      record &&
      fields?.map(field => (
        <FormField
          key={field.original_name}
          field={field}
          record={record}
          openCamera={openCamera}
          remove_extra_height={remove_extra_height}
        />
      )),
    [record, fields, openCamera, remove_extra_height],
  );
  if (!cells) return null;
  return (
    <GridHoc {...grid} remove_extra_height={remove_extra_height}>
      {cells}
    </GridHoc>
  );
});
