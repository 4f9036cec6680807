/*
 * Shows the inbox's rooms in two tabs, active and archived, and lets the user open, create,
 * archive and delete them. The rooms come from the manager, while the choice of tab belongs to the
 * parent, which is told through `onArchivedChange`. Changing the tab empties the manager's list
 * first, and the new rooms then arrive with the next load. Creating a room goes through the active
 * tab and opens the dialog again if it fails.
 */
import { observer } from 'mobx-react-lite';
import { useContext, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { type ChatRoomManager, type ChatRoomSession, NavigationContext, SessionContext } from '../../../core';
import { is_room } from '../../../core/agents/reading';
import { is_own_room, title_of } from '../../../core/agents/rooms/names';
import { others_in } from '../../../core/agents/rooms/people';
import { in_background } from '../../../core/session/requests/background';
import { useTranslate } from '../../hooks/translate';
import {
  Button,
  EmptyState,
  ErrorState,
  Icon,
  LoadingState,
  spacing,
  typography,
  useTokens,
  VirtualList,
} from '../../ui';
import { Pressable } from '../../ui/pressable';
import { ask_first } from '../ask-first';
import { NotUpToDate } from '../not-up-to-date';
import { InputDialog } from './input-dialog';
import { useRecordHref } from './record-href';
import { RoomRow } from './room-row';

/**
 * The order matters: the text for an empty list is looked up by index, 0 for active and 1 for
 * archived.
 */
const tabs = [
  { label: 'Active', archived: false, none: 'No conversations yet.' },
  { label: 'Archived', archived: true, none: 'No archived conversations.' },
];

interface RoomListProps {
  manager: ChatRoomManager;
  archived: boolean;
  /** True until the rooms of this tab have been loaded once. */
  is_first_load: boolean;
  onArchivedChange: (archived: boolean) => void;
}

export const RoomList = observer(({ manager, archived, is_first_load, onArchivedChange }: RoomListProps) => {
  const connection = useContext(SessionContext);
  const navigation = useContext(NavigationContext);
  const translate = useTranslate();
  const href_of = useRecordHref();
  const { colors } = useTokens();
  // True only during a refresh that the user has asked for, so the regular polls don't make the
  // list's refresh sign appear.
  const [pulled, set_pulled] = useState(false);
  /** The text with which the dialog for a new room begins. Undefined while the dialog is closed. */
  const [new_name, set_new_name] = useState<string>();
  const { sessions, load_failed } = manager;
  const { none } = tabs[archived ? 1 : 0];

  function choose(now: boolean) {
    // Without this, pressing the selected tab would empty the list although no new load is
    // started.
    if (now === archived) return;
    // Remove the rooms of the other tab at once, because their rows would get the wrong buttons.
    manager.set_sessions([]);
    onArchivedChange(now);
  }
  // Serves pulling the list, "Try again" and the notice about old data alike. The flag is reset
  // even if the load throws.
  async function refresh() {
    set_pulled(true);
    try {
      await manager.load_inbox(archived);
    } finally {
      set_pulled(false);
    }
  }
  // Moves to the active tab first, as a new room doesn't belong among the archived ones. The steps
  // run in order: close the dialog, change the tab, load the active rooms, create the room.
  async function create(typed: string) {
    set_new_name(undefined);
    choose(false);
    // `archived` still has its value from the render in which the dialog was confirmed, even after
    // `choose(false)`. On the active tab both steps are therefore skipped in effect, and its rooms
    // stay in place.
    if (archived) await manager.load_inbox(false);
    // "  Plans " is sent as "Plans", and a text of only spaces as null, which means no name. The
    // dialog gets the untrimmed text back after a failure.
    const answer = await manager.create_session(typed.trim() || null);
    // After a failure, the dialog opens again with the typed name.
    if (!is_room(answer)) set_new_name(typed);
  }
  const remove = (room: ChatRoomSession) =>
    ask_first(translate, translate('Delete this room for everybody?'), translate(title_of(room)), () =>
      in_background(manager.delete_session(room.uuid)),
    );

  // Used when there are no rows. The order counts: the first load comes before the error, and the
  // error before "no conversations", so an empty list is not reported until a load has really
  // succeeded.
  const empty = is_first_load ? (
    <LoadingState label={translate('Loading…')} />
  ) : load_failed ? (
    <ErrorState
      icon="cloud-off"
      title={translate("The conversations couldn't be loaded")}
      action={{ title: translate('Try again'), onPress: () => void refresh() }}
    />
  ) : (
    <EmptyState icon="forum" title={translate(none)} />
  );
  // A failed load keeps the rows that are already there and puts a notice above them. Only with no
  // rows does the larger error take their place.
  return (
    <View style={styles.fill}>
      <View style={[styles.bar, { borderColor: colors.border.subtle }]}>
        {tabs.map(tab => {
          const selected = tab.archived === archived;
          return (
            <Pressable
              key={tab.label}
              role="tab"
              aria-selected={selected}
              onPress={() => choose(tab.archived)}
              style={[styles.tab, selected && { borderColor: colors.primary }]}
            >
              <Text style={[typography.label, { color: selected ? colors.primary : colors.text.muted }]}>
                {translate(tab.label)}
              </Text>
            </Pressable>
          );
        })}
        <Button
          variant="transparent"
          icon={<Icon name="add" size={20} color={colors.primary} />}
          title={translate('New room')}
          loading={manager.creating}
          style={styles.end}
          onPress={() => set_new_name('')}
        />
      </View>
      {load_failed && sessions.length ? <NotUpToDate onPress={() => void refresh()} /> : null}
      <VirtualList
        rows={sessions}
        row_key={({ uuid }) => uuid}
        empty={empty}
        refreshing={pulled}
        onRefresh={() => void refresh()}
        label={translate('Conversations')}
        render_row={room => {
          // Undefined when the room has no record or the user's menu lacks its route. The row then
          // gets no handler for opening the record. Deleting is likewise offered only for rooms
          // that `is_own_room` accepts, whereas archiving is offered for each row and reverses the
          // state of the current tab.
          const href = href_of(room);
          return (
            <RoomRow
              room={room}
              archived={archived}
              others={others_in(room, connection)}
              onPress={() => manager.switch_session(room.uuid)}
              onOpenRecord={href ? () => navigation.push(href) : undefined}
              onArchive={() => in_background(manager.archive_session(room.uuid, !archived, archived))}
              onDelete={is_own_room(room) ? () => remove(room) : undefined}
            />
          );
        }}
      />
      <InputDialog
        open={new_name !== undefined}
        title={translate('New room')}
        label={translate('Room name')}
        placeholder={translate('e.g. Release planning')}
        initialValue={new_name}
        confirmLabel={translate('Create')}
        onCancel={() => set_new_name(undefined)}
        onConfirm={typed => void create(typed)}
      />
    </View>
  );
});

/**
 * Each tab has a transparent bottom border, so selecting it only changes the colour and moves
 * nothing. The automatic margin of `end` pushes the "New room" button to the far side of the bar.
 */
const styles = StyleSheet.create({
  fill: { flex: 1, width: '100%', maxWidth: 760, alignSelf: 'center' },
  bar: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'stretch',
    borderBottomWidth: 1,
    paddingHorizontal: spacing.sm,
  },
  tab: {
    minHeight: 48,
    justifyContent: 'center',
    paddingHorizontal: spacing.md,
    borderBottomWidth: 2,
    borderColor: 'transparent',
  },
  end: { marginLeft: 'auto' },
});
