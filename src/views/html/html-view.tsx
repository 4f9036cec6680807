import { observer } from 'mobx-react-lite';
import { View } from 'react-native';
import type { HTMLScreen } from '../../../core/views/html';
import { HtmlFrame } from '../../host/html-frame';
import { useTranslate } from '../../shell/translate';
import { LoadingState } from '../../ui';
import { FailedState } from '../list/placeholders';

interface HtmlViewProps {
  screen: HTMLScreen;
  /** Of a tile; a page of its own fills its place. */
  height?: number;
}

const css = 'body{padding:16px}img{height:auto}';

/** The page of a screen, which scrolls by itself. */
export const HtmlView = observer(({ screen, height }: HtmlViewProps) => {
  const translate = useTranslate();
  const { content, processing, data } = screen;
  const place = height === undefined ? { flex: 1 } : { height };
  if (content)
    return (
      <View style={place}>
        {/* A frame of its own for each page: browsers may leave one blank that gets the next page while it loads. */}
        <HtmlFrame key={content} html={content} label={screen.title} height={height ?? '100%'} css={css} />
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
