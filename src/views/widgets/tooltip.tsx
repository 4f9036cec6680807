import { useState } from 'react';
import type { ViewStyle } from 'react-native';
import { HtmlFrame } from '../../host/html-frame';
import { useTranslate } from '../../shell/translate';
import { IconButton, spacing } from '../../ui';
import { BottomCard } from './bottom-card';

/**
 * A glyph in the line of a field's label. The value below has its own room: what is higher would take the press meant
 * for it.
 */
export const beside_label: ViewStyle = { minHeight: 28, marginTop: -spacing.xs, marginBottom: -6 };

/** A field's help text, behind a glyph. */
export function Tooltip({ content }: { content: string }) {
  const translate = useTranslate();
  const [open, set_open] = useState(false);
  const label = translate('Help');
  return (
    <>
      <IconButton
        name="info"
        size={20}
        color="primary"
        label={label}
        containerStyle={beside_label}
        onPress={() => set_open(!open)}
      />
      <BottomCard open={open} label={label} onClose={() => set_open(false)}>
        <HtmlFrame html={content} label={label} />
      </BottomCard>
    </>
  );
}
