import { useIsFocused } from '@react-navigation/native';
import { observer } from 'mobx-react-lite';
import { type ComponentType, type ReactElement, useCallback, useLayoutEffect, useState } from 'react';
import { StyleSheet } from 'react-native';
import { lacks_record } from '../../../core/records/group/loading';
import { lacks_actions } from '../../../core/screens/screen/loading';
import type { Screen } from '../../../core/screens/screen/screen';
import type { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { in_background } from '../../../core/session/requests/background';
import type { BoardScreen } from '../../../core/views/board/board';
import type { CalendarScreen } from '../../../core/views/calendar/calendar';
import type { HTMLScreen } from '../../../core/views/html';
import { useTranslate } from '../../hooks/translate';
import { AboveKeyboard } from '../../host/above-keyboard';
import { EmptyState, LoadingIndicator, LoadingState, show_toast, Window } from '../../ui';
import { BoardView, GridBoardView } from '../../views/board/board-view';
import { CalendarView } from '../../views/calendar/calendar-view';
import { EventList } from '../../views/calendar/event-list';
import { FormActionBar } from '../../views/form/action-bar';
import { FailedRecord } from '../../views/form/failed-record';
import { FormView } from '../../views/form/form-view';
import { NewFormView } from '../../views/form/new-form-view';
import { FormOpening, OpeningSign } from '../../views/form/waiting';
import { useCellHeight } from '../../views/grid/grid-item';
import { HtmlView } from '../../views/html/html-view';
import { FailedActions } from '../../views/list/placeholders';
import { SpreadSheet } from '../../views/list/spread-sheet';
import { ModalView } from '../../views/modal';
import type { CameraTarget, OpenCamera } from '../../views/widgets/types';
import { CameraView } from '../camera/camera-view';
import { FailedView } from './failed-view';
import { file_handler } from './file-handler';
import { may_use_camera, store_photo } from './photos';

interface ViewProps {
  screen: Screen;
  /** Extra properties for the component that draws the screen. They override all others. */
  view_props?: { [name: string]: unknown };
  hide_action_bar?: boolean;
  openCamera?: OpenCamera;
  enable_auto_scroll?: boolean;
  custom_header?: ReactElement;
  height?: number;
}

const Content = observer(({ screen, view_props, height, ...form }: ViewProps) => {
  const translate = useTranslate();
  const { type } = screen;
  if (type === 'list' && screen.view.type === 'calendar')
    return <EventList screen={screen as CalendarScreen} {...view_props} />;
  if (type === 'list' || type === 'spreadsheet')
    return screen.fields.length ? (
      <>
        <SpreadSheet screen={screen as SpreadsheetScreen} {...view_props} />
        {/* `processing` is a text for long operations. Otherwise the pressed button shows that it is busy. */}
        {typeof screen.processing === 'string' ? (
          <LoadingIndicator spinner message={screen.processing} />
        ) : null}
      </>
    ) : null;
  if (type === 'form') {
    const form_props = { ...form, screen, ...view_props };
    return (
      <>
        {lacks_record(screen.data) ? (
          <FailedRecord screen={screen} />
        ) : screen.use_view_layout ? (
          <NewFormView {...form_props} />
        ) : (
          <FormView {...form_props} />
        )}
        <FormOpening screen={screen} />
      </>
    );
  }
  if (type === 'board') {
    const Board = screen.use_view_layout ? GridBoardView : BoardView;
    return <Board screen={screen as BoardScreen} ScreenView={TileView} />;
  }
  if (type === 'html') return <HtmlView screen={screen as HTMLScreen} height={height} />;
  if (type === 'calendar') return <CalendarView screen={screen as CalendarScreen} {...view_props} />;
  return <EmptyState icon="widgets" title={translate('Not supported view')} />;
});

/** Draws any screen, and the dialogs that the screen has opened. */
export const View_ = observer(({ hide_action_bar, ...props }: ViewProps) => {
  const { screen } = props;
  const translate = useTranslate();
  const is_focused = useIsFocused();
  // Lists in a form have no `ViewWrapper`, but their actions print and export, too.
  useLayoutEffect(() => screen.set_file_handler(file_handler(translate)), [screen]);
  // A tile or a section of a form changes its height with each step of a load.
  const { data, loadingFields, load_failed, modal } = screen;
  useCellHeight(loadingFields, load_failed, data.loading, data.load_failure, data.records);
  // In a dialog, a form is only as high as its fields.
  const is_form = screen.type === 'form';
  const fits = modal && is_form && !screen.use_view_layout;
  // Only modal children are dialogs: a list can also show a form in its own place. A dialog that opens while the user
  // is on another screen waits until they return. Otherwise it would take the focus, and what they type.
  const dialogs = is_focused ? [...screen.modal_childs.screens.values()].filter(child => child.modal) : [];
  return (
    <AboveKeyboard scrolls enabled={is_focused} style={fits ? styles.shrink : styles.fill}>
      {/* The bar has the way back, so it doesn't wait for the fields. */}
      {is_form && !modal && !hide_action_bar ? <FormActionBar screen={screen} /> : null}
      {load_failed ? (
        <FailedView retry={() => in_background(screen.retry_load())} />
      ) : !loadingFields ? (
        <>
          {lacks_actions(screen) ? <FailedActions screen={screen} /> : null}
          <Content {...props} />
          {dialogs.map(child => (
            <ViewWrapper key={child.view.custom_id || child.id} screen={child} Component={ModalView} open />
          ))}
        </>
      ) : is_form && !fits ? (
        <OpeningSign />
      ) : (
        <LoadingState label={translate('Loading...')} />
      )}
    </AboveKeyboard>
  );
});

/** A tile of a board needs the same device functions as a route's screen. */
const TileView = (props: ViewProps) => <ViewWrapper {...props} Component={View_} />;

/** Properties that `ViewWrapper` adds to the component that draws a screen. */
interface HostedProps {
  screen: Screen;
  ScreenView: ComponentType<ViewProps>;
  openCamera: OpenCamera;
  /** True while the camera is open above this dialog. */
  reduce: boolean;
  [key: string]: unknown;
}

interface ViewWrapperProps {
  screen: Screen;
  Component: ComponentType<HostedProps>;
  /** Set for a dialog. */
  open?: boolean;
  [key: string]: unknown;
}

/** Connects a screen with the device's camera, which takes photos for its fields. */
export const ViewWrapper = observer(({ screen, Component, open, ...props }: ViewWrapperProps) => {
  const translate = useTranslate();
  const [target, set_target] = useState<CameraTarget | false>(false);

  const openCamera = useCallback<OpenCamera>(async wanted => {
    if (!wanted || (await may_use_camera(translate))) set_target(wanted);
  }, []);
  const close = useCallback(() => set_target(false), []);

  return (
    <>
      <Component
        {...props}
        ScreenView={View_}
        screen={screen}
        openCamera={openCamera}
        reduce={!!open && !!target}
      />
      {target ? (
        <Window visible onRequestClose={close}>
          <CameraView
            open
            closeCamera={close}
            onMediaCaptured={async ({ path }) => {
              if (await store_photo(target, path)) close();
              else show_toast({ type: 'error', text: translate('The file could not be read') });
            }}
          />
        </Window>
      ) : null}
    </>
  );
});

const styles = StyleSheet.create({ fill: { flex: 1 }, shrink: { flexShrink: 1 } });
