/*
 * Shows the top row of an open chat room: its title, up to three avatars and, where the user may
 * invite, a button for managing participants. The room is read from the manager on each render,
 * and the local state only says which of the two dialogs is open. Pressing the title opens the
 * rename dialog, whose answer goes to the manager. The avatars, the button and the bar for an
 * otherwise empty room all open the same participants dialog. Without an active room nothing is
 * drawn.
 */
import { observer } from 'mobx-react-lite';
import { type ReactNode, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { ChatRoomManager, ChatUser } from '../../../core';
import { title_of } from '../../../core/agents/rooms/names';
import { others_in } from '../../../core/agents/rooms/people';
import { useTranslate } from '../../hooks/translate';
import { Icon, IconButton, palette, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { was_refused } from '../delivery';
import { Bar, SmallButton } from '../tasks/parts';
import { Avatar } from './avatar';
import { InputDialog } from './input-dialog';
import { ParticipantsDialog } from './participants-dialog';
import { nobody_else } from './room-row';

/**
 * Stands in for a missing participant list, so the code below can read `length` without a check.
 * The avatars are then left out altogether.
 */
const nobody: readonly ChatUser[] = [];
/**
 * Five participants give three avatars and "+2". Three or fewer give no number.
 */
const shown_faces = 3;

/** The avatars of the first participants, and the number of the others. */
function Faces({ people, onPress }: { people: readonly ChatUser[]; onPress?: () => void }) {
  const { colors } = useTokens();
  // Zero or negative for short lists (two people give -1), so the number is drawn only when this
  // is above zero. The spoken label still names all people, including those behind the number.
  const more = people.length - shown_faces;
  return (
    <Pressable
      role={onPress ? 'button' : 'img'}
      aria-label={people.map(({ name }) => name).join(', ')}
      disabled={!onPress}
      onPress={onPress}
      style={styles.faces}
    >
      {people.slice(0, shown_faces).map(user => (
        <View key={user.id} style={styles.face}>
          <Avatar user={user} />
        </View>
      ))}
      {more > 0 ? (
        <View style={[styles.face, styles.more, { backgroundColor: colors.surface.readonly }]}>
          <Text style={[styles.count, { color: colors.text.secondary }]}>+{more}</Text>
        </View>
      ) : null}
    </Pressable>
  );
}

/**
 * `canInvite` also decides whether the avatars act as a button. Without it they have the role of
 * an image and ignore presses.
 */
interface ChatRoomHeaderProps {
  manager: ChatRoomManager;
  /** Whether the user may change the participants. Default: not in rooms about a record or a view. */
  canInvite?: boolean;
  /** A back button in the same row. */
  back?: ReactNode;
}

/** The name and the participants of the open room. The user can change both. */
export const ChatRoomHeader = observer(
  ({ manager, canInvite = manager.anchor_kind === 'standalone', back }: ChatRoomHeaderProps) => {
    const { colors } = useTokens();
    const translate = useTranslate();
    /** The text with which the rename dialog begins. Undefined while the dialog is closed. */
    const [new_name, set_new_name] = useState<string>();
    // Set by three controls, all of which are drawn or enabled only with `canInvite`, so the
    // participants dialog stays closed for other users.
    const [inviting, set_inviting] = useState(false);
    const room = manager.active_session;
    // Stays below the hooks, because React needs the same hooks in the same order on each render,
    // with or without a room.
    if (!room) return null;
    const { uuid, name, participants = nobody } = room;
    // The title is for display only. The rename dialog starts from the room's own `name`, or from
    // an empty field if it has none, so a title made up for an unnamed room is not saved as its
    // name by accident.
    const title = translate(title_of(room));
    const invite = () => set_inviting(true);
    // `others_in` may give undefined. That is not equal to 0, so the bar appears only when the
    // list of others is there and is empty.
    const is_alone = canInvite && others_in(room, manager.connection)?.length === 0;

    // Closes the dialog before the request is sent, so the user doesn't wait for the server.
    // `uuid` is that of the room shown when the name was confirmed, even if another room is opened
    // in the meantime.
    async function rename(text: string) {
      set_new_name(undefined);
      const refused = await was_refused(manager.rename_session(uuid, text));
      // After a failure, offer the typed name again, unless the server has changed the name all the same.
      const { active_session } = manager;
      // Reads the manager again, since the active room may have changed during the request. If
      // "Plan B" was typed and refused while the name is still "Plan A", the dialog opens again
      // with "Plan B". If the name is already "Plan B", or another room is open, it stays closed.
      // A missing name counts as empty text.
      if (refused && active_session?.uuid === uuid && (active_session.name ?? '') !== text)
        set_new_name(text);
    }

    return (
      <>
        <View style={[styles.header, !back && styles.without_back, { borderColor: colors.border.subtle }]}>
          {back}
          <Pressable
            role="button"
            aria-label={`${translate('Rename conversation')}: ${title}`}
            onPress={() => set_new_name(name ?? '')}
            style={styles.title}
          >
            <Text numberOfLines={2} style={[styles.name, { color: colors.text.primary }]}>
              {title}
            </Text>
            <Icon name="edit" size={14} color={colors.text.muted} />
          </Pressable>
          {participants.length ? (
            <Faces people={participants} onPress={canInvite ? invite : undefined} />
          ) : null}
          {canInvite ? (
            <IconButton
              name="person-add"
              color="primary"
              label={translate('Manage participants')}
              onPress={invite}
            />
          ) : null}
        </View>
        {is_alone ? (
          <Bar
            icon="group"
            text={translate(nobody_else)}
            action={<SmallButton label={translate('Add')} onPress={invite} />}
          />
        ) : null}
        <InputDialog
          open={new_name !== undefined}
          title={translate('Rename conversation')}
          label={translate('Conversation name')}
          initialValue={new_name}
          placeholder={translate('e.g. Q3 planning')}
          confirmLabel={translate('Rename')}
          onCancel={() => set_new_name(undefined)}
          onConfirm={text => void rename(text)}
        />
        <ParticipantsDialog
          open={inviting}
          manager={manager}
          session={room}
          onClose={() => set_inviting(false)}
        />
      </>
    );
  },
);

/**
 * An avatar of 24 with a border of 2 on both sides is 28 wide, which is why `more` is 28 by 28.
 * The negative margin lets neighbouring circles overlap by 4.
 */
const styles = StyleSheet.create({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    minHeight: 48,
    paddingLeft: spacing.xs,
    paddingRight: spacing.sm,
    borderBottomWidth: 1,
  },
  without_back: { paddingLeft: spacing.lg },
  title: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 44 },
  name: { ...typography.titleSmall, flexShrink: 1 },
  faces: { flexDirection: 'row', alignItems: 'center', minHeight: 44, paddingHorizontal: spacing.sm },
  face: { marginLeft: -4, borderWidth: 2, borderColor: palette.white, borderRadius: 999 },
  more: { width: 28, height: 28, alignItems: 'center', justifyContent: 'center' },
  count: { ...typography.caption, fontWeight: '600' },
});
