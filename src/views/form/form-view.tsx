import { observer } from 'mobx-react-lite';
import { type ReactElement, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';
import { LoadingIndicator, spacing, typography, useTokens, VirtualList } from '../../ui';
import type { OpenCamera } from '../widgets/types';
import { FormCell } from './form-cell';

export interface FormViewProps {
  screen: Screen;
  openCamera?: OpenCamera;
  enable_auto_scroll?: boolean;
  /** Above the fields of a screen that is not modal. */
  custom_header?: ReactElement;
}

/** The fields of one record, one below the other: for forms without a layout of their own. */
export const FormView = observer(({ screen, openCamera, custom_header }: FormViewProps) => {
  const { colors } = useTokens();
  const [focusedField, set_focused] = useState<string>();
  const { visible_fields, active_record, data, modal, title, processing } = screen;

  const setFocus = (name: string) => {
    visible_fields.find(field => field.name === focusedField)?.set_focus(false);
    visible_fields.find(field => field.name === name)?.set_focus(true);
    set_focused(name);
  };
  const focusNextField = (name: string) => {
    const next = visible_fields[visible_fields.findIndex(field => field.name === name) + 1];
    if (next) set_focused(next.name);
  };

  const header = modal ? (
    <Text role="heading" style={[typography.heading, styles.title, { color: colors.text.primary }]}>
      {String(title ?? '').slice(0, 100)}...
    </Text>
  ) : (
    custom_header
  );
  return (
    <View style={styles.fill}>
      {visible_fields.length && active_record ? (
        <VirtualList
          rows={visible_fields}
          row_key={field => field.name}
          ListHeaderComponent={header}
          contentContainerStyle={styles.content}
          render_row={field => (
            <View style={styles.cell}>
              <FormCell
                field={field}
                record={active_record}
                focusedField={focusedField}
                setFocus={setFocus}
                focusNextField={focusNextField}
                openCamera={openCamera}
              />
            </View>
          )}
        />
      ) : null}
      {data.loading || processing ? <LoadingIndicator spinner /> : null}
    </View>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  title: { textAlign: 'center', padding: spacing.lg },
  content: { padding: spacing.lg },
  cell: { marginBottom: spacing.md },
});
