import { observer } from 'mobx-react-lite';
import type { ReactElement } from 'react';
import { StyleSheet, View } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';
import { EmptyState } from '../../ui';
import { FormView } from '../../views/form/form-view';
import type { OpenCamera } from '../../views/widgets/types';

export interface ViewProps {
  screen: Screen;
  /** Handed to the drawn view after everything else, so these win. */
  view_props?: Record<string, unknown>;
  hide_action_bar?: boolean;
  openCamera?: OpenCamera;
  enable_auto_scroll?: boolean;
  custom_header?: ReactElement;
  height?: number;
}

/** The one place that draws a screen. */
export const View_ = observer(({ screen, view_props, hide_action_bar: _, ...props }: ViewProps) => {
  if (screen.loadingFields) return <View style={styles.fill} />;
  return (
    <View style={styles.fill}>
      {screen.type === 'form' ? (
        <FormView {...props} screen={screen} {...view_props} />
      ) : (
        <EmptyState icon="widgets" title="Not supported view" />
      )}
    </View>
  );
});

const styles = StyleSheet.create({ fill: { flex: 1 } });
