/*
 * Draws the active record's fields on a layout grid, with a notice above and a waiting indicator
 * after it. Top floating fields go into the grid ahead of the visible ones, while bottom floating
 * fields and workflow buttons go into a footer that is handed to the grid. The form shares one
 * scroller ref with the grid, so that it can return to the top when another record appears.
 */
import { observer } from 'mobx-react-lite';
import { useRef } from 'react';
import { StyleSheet, View } from 'react-native';
import type { FormScreen } from '../../../core/screens/form';
import type { Screen } from '../../../core/screens/screen/screen';
import { type ScrollView, spacing } from '../../ui';
import type { OpenCamera } from '../widgets/types';
import { FormField } from './form-field';
import { FormGridHoc } from './form-grid';
import { useNoKeyboardWhileSaving } from './no-keyboard-while-saving';
import { StepNotice } from './step-notice';
import { useTopOfRecord } from './use-top-of-record';
import { FormWaiting } from './waiting';
import { WorkflowArea } from './workflow-area';

interface NewFormViewProps {
  screen: Screen;
  openCamera?: OpenCamera;
  disableAnimation?: boolean;
}

const Footer = observer(({ screen, openCamera }: Pick<NewFormViewProps, 'screen' | 'openCamera'>) => {
  // The footer reads these from the screen itself instead of getting them as props, so its own
  // observer tracks them.
  const { active_record: record, workflow } = screen;
  const { bottom_floating_fields = [] } = screen as FormScreen;
  return (
    <>
      {bottom_floating_fields.map(field => (
        <View key={field.name} style={styles.floating}>
          <FormField field={field} record={record} openCamera={openCamera} remove_extra_height />
        </View>
      ))}
      {workflow && record ? (
        <WorkflowArea
          screen={screen}
          record={record}
          renderButton={button => <FormField field={button} record={record} openCamera={openCamera} />}
        />
      ) : null}
    </>
  );
});

/** A form whose fields follow the view's layout. */
export const NewFormView = observer(({ screen, openCamera, disableAnimation }: NewFormViewProps) => {
  const { active_record, visible_fields } = screen;
  const scroller = useRef<ScrollView>(null);
  useNoKeyboardWhileSaving(screen);
  // The ref is empty while no grid is mounted, hence the optional call.
  useTopOfRecord(active_record, screen.running_search, () =>
    scroller.current?.scrollTo({ y: 0, animated: false }),
  );
  // The cast only satisfies the compiler. A screen without such fields gives `undefined`, which
  // becomes an empty list.
  const { top_floating_fields = [] } = screen as FormScreen;
  // This is a new array on each render. `FormGridHoc` compares its members with the former ones,
  // so the memoised cells survive as long as the fields and their order stay the same.
  const fields = [...top_floating_fields, ...visible_fields];
  // Must stay below the hooks, since a record can come or go between renders.
  if (!active_record) return null;
  return (
    <View style={styles.fill}>
      <StepNotice screen={screen} />
      <FormGridHoc
        scroller={scroller}
        screen={screen}
        record={active_record}
        visible_fields={fields}
        openCamera={openCamera}
        disableAnimation={disableAnimation}
        footer={<Footer screen={screen} openCamera={openCamera} />}
      />
      <FormWaiting screen={screen} full_screen />
    </View>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  floating: { paddingHorizontal: spacing.md, paddingTop: spacing.sm },
});
