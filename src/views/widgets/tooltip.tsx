/*
 * Pressing the info button flips one local flag, and a bottom card that follows this flag shows
 * the help text in an HTML frame. The card's close callback can only clear the flag.
 */
import { useState } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { useTranslate } from '../../hooks/translate';
import { HtmlFrame } from '../../host/html-frame';
import { IconButton } from '../../ui';
import { BottomCard } from './bottom-card';

/** A button that shows the help text of a field. */
export function Tooltip({ content, style }: { content: string; style?: StyleProp<ViewStyle> }) {
  const translate = useTranslate();
  const [open, set_open] = useState(false);
  // One translated word labels the button, the card and the frame.
  const label = translate('Help');
  return (
    <>
      <IconButton
        name="info"
        size={20}
        color="primary"
        label={label}
        containerStyle={style}
        onPress={() => set_open(!open)}
      />
      <BottomCard open={open} label={label} onClose={() => set_open(false)}>
        <HtmlFrame html={content} label={label} />
      </BottomCard>
    </>
  );
}
