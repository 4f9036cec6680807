import { observer } from 'mobx-react-lite';
import { View } from 'react-native';
import type { HTMLScreen } from '../../../core/views/html';
import { useTranslate } from '../../hooks/translate';
import { HtmlFrame } from '../../host/html-frame';
import { LoadingState } from '../../ui';
import { FailedState } from '../list/placeholders';

interface HtmlViewProps {
  screen: HTMLScreen;
  /** Height of the tile. Without it the view fills its parent. */
  height?: number;
}

const css = 'body{padding:16px}img{height:auto}';

/** Shows the HTML page of a screen. The page scrolls by itself. */
export const HtmlView = observer(({ screen, height }: HtmlViewProps) => {
  const translate = useTranslate();
  const { content, processing, data } = screen;
  const place = height === undefined ? { flex: 1 } : { minHeight: height };
  if (content)
    return (
      <View style={place}>
        <HtmlFrame html={content} label={screen.title} height={height ?? '100%'} css={css} />
      </View>
    );
  return (
    <View style={place}>
      {data.load_failure ? (
        <FailedState screen={screen} />
      ) : processing ? (
        <LoadingState label={translate('Loading...')} />
      ) : null}
    </View>
  );
});
