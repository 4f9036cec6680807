import { View } from 'react-native';
import { ForeignPage } from './foreign-page';
import type { FramePageProps } from './frame-page-props';

/** A page in a web view that can't reach the app. It fills its parent. */
export const FramePage = ({ page, label, scrolls, onMessage }: FramePageProps) => (
  <View aria-label={label} style={{ flex: 1 }}>
    <ForeignPage
      html={page}
      style={{ backgroundColor: 'transparent' }}
      // Otherwise the form around this page gets all drags on Android. A page that shows everything leaves them to it.
      nestedScrollEnabled={scrolls}
      onMessage={({ nativeEvent }) => onMessage(nativeEvent.data)}
    />
  </View>
);
