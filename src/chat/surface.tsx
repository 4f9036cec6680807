/*
 * Lays out a whole conversation: header, bars, messages, composer, and the panels that open over
 * them. `ChatSurface` reads the controller's capabilities to decide which parts to draw, and hands
 * the controller to `Transcript`, which groups the entries into rows for an inverted list. Both
 * are observers, so changes in the controller's observable state redraw them. They share a focus
 * slot: the composer receives it to fill, and cards in the transcript call it to move the user to
 * the composer.
 */
import { observer } from 'mobx-react-lite';
import {
  type ReactElement,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
} from 'react';
import { ActivityIndicator, StyleSheet, Text, View } from 'react-native';
import {
  type ChatDisplayItem,
  type ChatEntryClick,
  type ConversationEntry,
  groupChatEntries,
  groupTurnActivity,
} from '../../core';
import { useTranslate } from '../hooks/translate';
import { AboveKeyboard } from '../host/above-keyboard';
import {
  Button,
  ErrorState,
  elevation,
  Overlay,
  radii,
  spacing,
  typography,
  useIsPhoneLandscape,
  useTokens,
  VirtualList,
} from '../ui';
import { useActivityLevel } from './activity/level';
import { AttachmentsListPanel } from './attachments-panel';
import { type FocusSlot, UnifiedComposer, type UnifiedComposerProps } from './composer/composer';
import { beside, new_day } from './entries/beside';
import { WrittenContext } from './entries/card-draft';
import { ChatEntry, item_key } from './entries/entry';
import { FilesContext, keep_files } from './entries/picture';
import { FoldedContext, useFolding } from './folding';
import { NotUpToDate } from './not-up-to-date';
import { Spinner } from './parts';
import { PlanBar } from './plan-bar';
import { ChatScopeBar } from './scope-bar';
import { BackgroundTaskSessionBanner } from './tasks/banner';
import { BackgroundTasksBar } from './tasks/bar';
import { BackgroundTaskPanel } from './tasks/panel';
import { Bar, SmallButton } from './tasks/parts';
import { DayLine, TodayContext, useToday } from './time-marks';
import { near, ToNewest, useReadingBack, useSeen } from './to-newest';
import { useChatCopy } from './use-chat-copy';

/**
 * The focus slot is left out because `ChatSurface` makes its own and passes it to both the
 * composer and the transcript.
 */
interface ChatSurfaceProps extends Omit<UnifiedComposerProps, 'composerFocusRef'> {
  header?: ReactNode;
  /** Shown below the header if there is enough room. */
  details?: ReactNode;
  /**
   * Takes the place of the controller's `on_entry_click` when given; the two aren't both called.
   */
  onEntryClick?: (click: ChatEntryClick) => unknown;
}

/**
 * One shared array, because a new `[]` on each render would count as a changed dependency and make
 * `rows` be computed again.
 */
const no_entries: never[] = [];

interface TranscriptProps extends Pick<ChatSurfaceProps, 'controller' | 'onEntryClick'> {
  /**
   * Holds the function that focuses the composer. It is read at the moment of the press, so it may
   * still be empty when the rows are drawn.
   */
  focus: FocusSlot;
  /** Shown above the oldest message, and scrolls with the messages. */
  above?: ReactElement;
}

/** The messages of a conversation, with the newest at the bottom. */
const Transcript = observer(({ controller, onEntryClick, focus, above }: TranscriptProps) => {
  const { colors } = useTokens();
  const translate = useTranslate();
  const [defaultLevel, onLevelChange] = useActivityLevel();
  const copyToClipboard = useChatCopy();
  const { entries = no_entries, loading_session } = controller;
  // `loading` counts only when `generating` is null or undefined. A `generating` of false wins
  // over a `loading` of true.
  const busy = !!(controller.generating ?? controller.loading);
  // Newest first, because the inverted list draws its first row at the bottom. Place 0 is
  // therefore the newest row everywhere below. The grouping is done again only when `entries` is a
  // different array.
  const rows = useMemo(() => groupTurnActivity(groupChatEntries(entries)).reverse(), [entries]);

  // These functions stay the same for the whole conversation, so that unchanged rows aren't drawn again.
  const common = useMemo(
    () => ({
      copyToClipboard,
      // The arrow functions and the `bind` calls below keep `this` on the controller when a row
      // calls them as plain functions.
      onResend: (entry: ConversationEntry) => controller.resend_entry(entry),
      onDiscard: (entry: ConversationEntry) => controller.discard_entry(entry),
      // In a room, the composer is for messages to colleagues, so cards have a field of their own for answers.
      focusComposer: controller.capabilities?.mentions ? undefined : () => focus.current?.(),
      onEntryClick: onEntryClick ?? ((click: ChatEntryClick) => controller.on_entry_click(click)),
      fetchSession: controller._get_session_detail?.bind(controller),
      fetchSessionEvents: controller._get_session_events?.bind(controller),
    }),
    [controller, onEntryClick, copyToClipboard, focus],
  );
  const planModeActive = !!controller.selected_plan_mode;
  const currentViewId = controller.chat_scope?.view_id;

  const list = useRef<VirtualList<ChatDisplayItem>>(null);
  // Taken from the entries and not from the rows, since a new entry can join an existing group
  // without adding a row.
  const newest_entry = entries.at(-1)?.id;
  const { reading, onScroll } = useReadingBack(newest_entry);
  useSeen(controller, reading);
  // A browser keeps the older messages in place. Scroll to a new one if the user is at the end.
  useLayoutEffect(() => {
    // Offset 0 is the newest end of an inverted list. A layout effect runs before the browser
    // paints, so the user doesn't see the list in its old position first.
    if (newest_entry && reading.since === false) list.current?.scrollToOffset({ offset: 0, animated: false });
  }, [newest_entry, reading]);
  const newest = rows[0];
  // A grouped row may have no `role`, hence the `in` test. For example, when the user's message 7
  // arrives, `own` becomes 7 and the effect below scrolls. When a reply becomes the newest row,
  // `own` is undefined and that effect does nothing, so a reply doesn't pull the user away from
  // older messages.
  const own = newest && 'role' in newest && newest.role === 'user' ? newest.id : undefined;
  // Show the user's own new message, even if the user was reading older ones.
  useEffect(() => {
    if (own) list.current?.scrollToOffset({ offset: 0, animated: false });
  }, [own]);

  // Shared by the full error state and by the notice above a transcript that is out of date, so
  // both retry in the same way.
  const retry = {
    title: translate('Try again'),
    // Prefers `start_session` and falls back to `read_again` when the controller has no such
    // method. A rejection is swallowed here because the views below take the failure from
    // `load_failed`, not from this promise.
    onPress: () =>
      void (controller.start_session ? controller.start_session() : controller.read_again?.())?.catch(
        () => undefined,
      ),
  };
  // The error takes the whole area only when there is nothing to show. With rows present, a failed
  // load leaves them readable and adds a notice on top. During a new attempt, `loading_session`
  // hides both. These early returns must stay below all the hooks.
  if (!rows.length && controller.load_failed && !loading_session)
    return (
      <ErrorState icon="cloud-off" title={translate("The conversation couldn't be loaded")} action={retry} />
    );
  if (!rows.length)
    return (
      <View style={styles.empty}>
        {loading_session ? <ActivityIndicator size="large" color={colors.primary} /> : null}
        <Text style={[typography.bodySmall, { color: colors.text.muted }]}>
          {translate(loading_session ? 'Loading conversation…' : 'No messages yet')}
        </Text>
      </View>
    );
  // The keys hold steady as messages arrive. With 5 rows, the oldest is at place 4 and counts as 5
  // - 1 - 4 = 0; after a sixth arrives it is at place 5 and still counts as 6 - 1 - 5 = 0.
  // Counting from the newest would shift each row by one. Because the list is inverted, its footer
  // appears at the top, which is why `above` is passed as the footer.
  return (
    <View style={styles.fill}>
      <VirtualList
        ref={list}
        onScroll={onScroll}
        inverted
        rows={rows}
        // Counts from the oldest entry, so that a new message doesn't change the keys of the others.
        row_key={(row, place) => item_key(row, rows.length - 1 - place)}
        render_row={(entry, place) => {
          const neighbours = beside(rows, place, -1);
          // The day line is part of the entry's own row, so it scrolls with the entry and needs no
          // key. Of all rows, only the one at place 0 can be marked as running.
          const day = new_day(rows, place, -1);
          return (
            <View style={[styles.entry, neighbours.continues && styles.continued]}>
              {day === undefined ? null : <DayLine time={day} />}
              <ChatEntry
                {...{ entry, defaultLevel, onLevelChange, planModeActive, currentViewId }}
                {...common}
                {...neighbours}
                running={busy && place === 0}
              />
            </View>
          );
        }}
        extraData={busy}
        initialNumToRender={12}
        maxToRenderPerBatch={8}
        windowSize={9}
        removeClippedSubviews={false}
        maintainVisibleContentPosition={{ minIndexForVisible: 0, autoscrollToTopThreshold: near }}
        label={translate('Messages')}
        contentContainerStyle={styles.entries}
        ListFooterComponent={above}
      />
      {(controller.load_failed || controller.is_behind) && !loading_session ? (
        <NotUpToDate onPress={retry.onPress} style={styles.behind} />
      ) : null}
      <ToNewest
        reading={reading}
        newest={newest_entry}
        onPress={() => list.current?.scrollToOffset({ offset: 0, animated: true })}
      />
    </View>
  );
});

/** A conversation with people or with an agent. The parent component starts and disposes the controller. */
export const ChatSurface = observer(({ header, details, onEntryClick, ...composer }: ChatSurfaceProps) => {
  // `controller` stays inside `composer` as well, so the spread further down passes it on to
  // `UnifiedComposer`.
  const { controller } = composer;
  const { colors } = useTokens();
  const translate = useTranslate();
  const focus: FocusSlot = useRef(null);
  // Without capabilities, the empty object switches off each part that depends on one: tasks,
  // plans, attachments, preview and the generating line.
  const capabilities = controller.capabilities ?? {};
  // Falls back to the shared empty array when the capability is off or the controller has no list,
  // so the code below can read `length` without a check.
  const attachments = (capabilities.sessionAttachments && controller.session_attachments) || no_entries;
  const preview = capabilities.sessionAttachments ? controller.preview_attachment : null;
  const busy = controller.generating ?? controller.loading;
  // The promise's rejection is caught here, so callers can start a download and forget it.
  const download = useCallback(
    (id: number, name?: string) => void controller.download_attachment(id, name).catch(() => undefined),
    [controller],
  );

  // Made once for each controller. A new value on each render would redraw all the readers of
  // `FilesContext`.
  const files = useMemo(
    () => keep_files(id => controller.attachment_handler.get_by_id(id, true)),
    [controller],
  );
  // An undefined `text_height` means that nothing is folded. Otherwise the bars above the messages
  // are left out, and the composer receives the height through `FoldedContext`.
  const { text_height, onLayout } = useFolding();
  const today = useToday();
  // In landscape, the bars would leave no room for the messages, so they scroll with them.
  const bars_scroll = useIsPhoneLandscape() && !!controller.entries?.length;
  // Drawn in one place at most: above the messages, or inside the list when `bars_scroll` is set.
  // `Transcript` draws `above` only as part of its list, and an empty conversation returns before
  // that list. This is why `bars_scroll` also asks for entries; without that check, the bars would
  // vanish from an empty conversation in landscape.
  const bars = (
    <>
      {details}
      <ChatScopeBar controller={controller} />
      {capabilities.backgroundTasks ? <BackgroundTasksBar controller={controller} /> : null}
      {capabilities.plans && controller.plan_ref ? <PlanBar controller={controller} /> : null}
      {attachments.length ? (
        <Bar
          icon="attach-file"
          tone="warning"
          text={`${translate('Session attachments')} (${attachments.length})`}
          action={
            <SmallButton label={translate('View')} onPress={() => controller.open_attachments_panel()} />
          }
        />
      ) : null}
    </>
  );

  // The task panel, attachments panel and preview are siblings of the measured view, so they don't
  // take space from the messages or change the layout that `useFolding` gets.
  return (
    <AboveKeyboard style={styles.fill}>
      <View style={styles.fill} onLayout={onLayout}>
        {header}
        {text_height === undefined && !bars_scroll ? bars : null}
        <FilesContext value={files}>
          <WrittenContext value={controller.unsent}>
            <TodayContext value={today}>
              <Transcript {...{ controller, onEntryClick, focus }} above={bars_scroll ? bars : undefined} />
            </TodayContext>
          </WrittenContext>
        </FilesContext>
        {busy && capabilities.cancel ? (
          <View style={[styles.busy, styles.column]}>
            <Spinner size={14} />
            <Text style={[typography.labelSmall, { color: colors.text.muted }]}>
              {translate('Generating…')}
            </Text>
          </View>
        ) : null}
        <View style={[styles.foot, { borderColor: colors.border.subtle }]}>
          <View style={styles.column}>
            {controller.is_background_task_session ? (
              <BackgroundTaskSessionBanner controller={controller} />
            ) : (
              <FoldedContext value={text_height}>
                <UnifiedComposer {...composer} composerFocusRef={focus} />
              </FoldedContext>
            )}
          </View>
        </View>
      </View>
      {capabilities.backgroundTasks ? <BackgroundTaskPanel controller={controller} /> : null}
      {capabilities.sessionAttachments && controller.attachments_panel ? (
        <AttachmentsListPanel
          attachments={attachments}
          onOpen={attachment => controller.open_attachment(attachment)}
          onDownload={({ id, name }) => download(id, name)}
          onClose={() => controller.close_attachments_panel()}
        />
      ) : null}
      {preview ? (
        <Overlay open label={preview.name} onClose={() => controller.close_attachment_preview()}>
          <View style={[styles.preview, { backgroundColor: colors.surface.raised }]}>
            <Text numberOfLines={2} style={[typography.title, { color: colors.text.primary }]}>
              {preview.name}
            </Text>
            <Button
              title={translate('Download / Open')}
              onPress={() => {
                // The id and name come from the `preview` of this render, so closing the preview
                // right after doesn't disturb the download that has just begun.
                download(preview.id, preview.name);
                controller.close_attachment_preview();
              }}
            />
            <Button
              variant="transparent"
              title={translate('Close')}
              onPress={() => controller.close_attachment_preview()}
            />
          </View>
        </Overlay>
      ) : null}
    </AboveKeyboard>
  );
});

/** Lines longer than this are hard to read. */
const reading_width = 760;

/**
 * `column` and `entry` share the same maximum width, which keeps the composer in line with the
 * messages. `behind` is positioned absolutely, so the notice covers the top of the list instead of
 * pushing the messages down.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  column: { width: '100%', maxWidth: reading_width, alignSelf: 'center' },
  behind: { position: 'absolute', top: 0 },
  empty: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: spacing.md },
  entries: { paddingVertical: spacing.md },
  entry: {
    width: '100%',
    maxWidth: reading_width,
    alignSelf: 'center',
    paddingHorizontal: spacing.lg,
    paddingVertical: spacing.sm,
  },
  continued: { paddingTop: 0 },
  busy: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    paddingHorizontal: spacing.lg,
    paddingVertical: spacing.xs,
  },
  foot: { borderTopWidth: 1 },
  preview: {
    width: '85%',
    maxWidth: 400,
    borderRadius: radii.xl,
    padding: spacing.xl,
    gap: spacing.md,
    ...elevation.high,
  },
});
