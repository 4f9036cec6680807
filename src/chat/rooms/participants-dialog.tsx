/*
 * Lets the user edit the participants of a room as a draft and sends the difference to the server
 * on "Save". The draft starts from the room's participants on each opening, changes with presses
 * on the chips and search results, and is merged again when the room's list changes meanwhile.
 * `changes_between` works out what to send, and `chosen_again` does the merging. Cancelling just
 * closes the dialog, and the next opening replaces the draft.
 */
import { useEffect, useRef, useState } from 'react';
import { StyleSheet, Text, TextInput, View } from 'react-native';
import type { ChatRoomManager, ChatRoomSession, ChatUser } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import {
  Button,
  fills_row,
  Icon,
  IconButton,
  no_outline,
  radii,
  ScrollView,
  spacing,
  to_edge,
  typography,
  useIsPhoneLandscape,
  useTokens,
} from '../../ui';
import { Pressable } from '../../ui/pressable';
import { BottomSheet } from '../bottom-sheet';
import { was_refused } from '../delivery';
import { Avatar } from './avatar';
import { changes_between, chosen_again } from './members';
import { useUserSearch } from './use-user-search';

const nobody: readonly ChatUser[] = [];

interface ParticipantsDialogProps {
  open: boolean;
  manager: ChatRoomManager;
  /**
   * Without a session the draft is empty, and "Save" only closes the dialog.
   */
  session?: ChatRoomSession | null;
  onClose: () => void;
}

/** Adds and removes participants of a room. "Save" sends all changes together. */
export function ParticipantsDialog({ open, manager, session, onClose }: ParticipantsDialogProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const is_landscape = useIsPhoneLandscape();
  // The draft: the people who are to be in the room after saving. Nothing reaches the server until
  // then.
  const [members, set_members] = useState(nobody);
  const [query, set_query] = useState('');
  const [saving, set_saving] = useState(false);
  // `open` is passed along so that the search knows whether the dialog is in use.
  const { results, searching } = useUserSearch(manager, query, open);

  const participants = session?.participants ?? nobody;
  // Each poll gives a new list of the same people, so compare their ids.
  const known = participants.map(({ id }) => id).join();
  // The participants on which the draft is based. A ref, because changing it must not cause a
  // render, and because the merge needs the list from before the latest change.
  const shown = useRef(participants);
  // Depends on `open` alone. With the participants as a dependency, each poll would throw away the
  // draft and the search text.
  useEffect(() => {
    if (!open) return;
    shown.current = participants;
    set_members(participants);
    set_query('');
  }, [open]);
  // Merges a change made elsewhere into the draft. Say the room had A and B, and the user removed
  // B and added C. If somebody now adds D, `before` is A, B and the new list is A, B, D. The
  // user's changes are kept, and the draft becomes A, D, C. While the dialog is closed the result
  // has no effect, as opening it sets the draft afresh.
  useEffect(() => {
    // Copied before the ref is overwritten. React may run the updater below later, and reading the
    // ref there would give the new list and so lose the user's changes.
    const before = shown.current;
    shown.current = participants;
    set_members(chosen => chosen_again(chosen, before, participants));
  }, [known]);

  // Leaves out people who are already in the draft, so nobody can be added twice. Somebody just
  // removed from the draft can be found again.
  const found = results.filter(({ id }) => !members.some(member => member.id === id));

  // Compares the draft with the current participants, not with those at the opening, so changes
  // that somebody else has already made are not sent again. With A, B, D in the room and a draft
  // of A, D, C, it adds C and removes B.
  async function save() {
    const { add, remove } = changes_between(participants, members);
    // Without changes there is nothing to send. Adding and then removing the same person also
    // counts as no change.
    if (!session || !(add.length || remove.length)) return onClose();
    set_saving(true);
    try {
      // After a refusal the dialog stays open with the draft untouched, so the user can try again.
      if (!(await was_refused(manager.manage_participants(session.uuid, { add, remove })))) onClose();
    } finally {
      // Also runs if the request throws, since otherwise the "Save" button would stay disabled.
      set_saving(false);
    }
  }

  // Seen only while `found` is empty. A running search comes first, so "No matching users." is not
  // shown before the answer. That text also appears when all matches are already in the draft.
  const note = searching ? 'Searching…' : query ? 'No matching users.' : 'Type to search users.';
  const muted = { color: colors.text.muted };
  // The room's creator gets the word "owner" in place of a remove button, so this dialog can't
  // remove that person. In landscape on a phone the two parts stand side by side, as there is too
  // little height to stack them.
  return (
    <BottomSheet open={open} title={translate('Manage participants')} height={0.85} onClose={onClose}>
      <View style={[styles.parts, is_landscape && styles.side_by_side]}>
        <View style={[styles.part, is_landscape && styles.half]}>
          <Text style={[typography.label, muted]}>
            {translate('In this room')} ({members.length})
          </Text>
          <ScrollView style={styles.members} contentContainerStyle={styles.chips}>
            {members.map(member => (
              <View key={member.id} style={[styles.chip, { backgroundColor: colors.surface.readonly }]}>
                <Avatar user={member} size={20} />
                <Text numberOfLines={1} style={[styles.chip_name, { color: colors.text.primary }]}>
                  {member.name}
                </Text>
                {member.id === session?.creator_id ? (
                  <Text style={[typography.caption, styles.owner, muted]}>{translate('owner')}</Text>
                ) : (
                  <IconButton
                    name="close"
                    size={16}
                    color="muted"
                    label={`${translate('Remove')} ${member.name}`}
                    containerStyle={{ margin: to_edge(24) }}
                    onPress={() => set_members(members.filter(({ id }) => id !== member.id))}
                  />
                )}
              </View>
            ))}
          </ScrollView>
        </View>
        <View style={[styles.part, is_landscape ? styles.half : styles.choice]}>
          <View style={[styles.search, { borderColor: colors.border.default }]}>
            <Icon name="search" size={20} color={colors.text.muted} />
            <TextInput
              value={query}
              onChangeText={set_query}
              autoCorrect={false}
              aria-label={translate('Search people to add…')}
              placeholder={translate('Search people to add…')}
              placeholderTextColor={colors.text.muted}
              style={[styles.input, no_outline, { color: colors.text.primary }]}
            />
          </View>
          <ScrollView style={styles.results}>
            {found.length ? null : (
              <Text style={[typography.bodySmall, styles.note, muted]}>{translate(note)}</Text>
            )}
            {found.map(user => (
              <Pressable
                key={user.id}
                role="button"
                aria-label={`${translate('Add')} ${user.name}`}
                onPress={() => set_members([...members, user])}
                style={({ pressed }) => [styles.row, pressed && { backgroundColor: colors.surface.muted }]}
              >
                <Avatar user={user} size={28} />
                <View style={styles.fill}>
                  <Text numberOfLines={1} style={[typography.body, { color: colors.text.primary }]}>
                    {user.name}
                  </Text>
                  {user.email && user.email !== user.name ? (
                    <Text numberOfLines={1} style={[typography.labelSmall, muted]}>
                      {user.email}
                    </Text>
                  ) : null}
                </View>
                <Icon name="add" size={20} color={colors.primary} />
              </Pressable>
            ))}
          </ScrollView>
        </View>
      </View>
      <View style={[styles.footer, { borderColor: colors.border.subtle }]}>
        <Button size="sm" variant="transparent" title={translate('Cancel')} onPress={onClose} />
        <Button
          size="sm"
          title={translate(saving ? 'Saving…' : 'Save')}
          disabled={saving}
          onPress={() => void save()}
        />
      </View>
    </BottomSheet>
  );
}

/**
 * The lists of members and results have a maximum height and don't grow, so each scrolls by itself
 * and the footer stays in view. In landscape, `half` gives both parts the same width.
 */
const styles = StyleSheet.create({
  parts: { flexShrink: 1, paddingTop: spacing.lg, gap: spacing.md },
  side_by_side: { flexDirection: 'row', gap: 0 },
  half: { flex: 1 },
  // Enough for the search field and two results. The list of participants shrinks first.
  choice: { minHeight: 160 },
  part: { flexShrink: 1, paddingHorizontal: spacing.lg, gap: spacing.sm },
  fill: { flex: 1 },
  members: { maxHeight: 168, flexGrow: 0 },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    maxWidth: '100%',
    minHeight: 36,
    paddingHorizontal: spacing.sm,
    borderRadius: radii.pill,
  },
  chip_name: { ...typography.bodySmall, flexShrink: 1 },
  owner: { fontStyle: 'italic', marginRight: spacing.xs },
  search: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    borderWidth: 1,
    borderRadius: radii.md,
    paddingHorizontal: spacing.md,
  },
  // Phone browsers zoom into text fields with letters smaller than 16 points.
  input: { ...typography.body, fontSize: 16, ...fills_row, minHeight: 44 },
  results: { maxHeight: 220, flexGrow: 0 },
  note: { textAlign: 'center', padding: spacing.lg },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    minHeight: 52,
  },
  footer: {
    flexDirection: 'row',
    justifyContent: 'flex-end',
    gap: spacing.sm,
    padding: spacing.md,
    borderTopWidth: 1,
  },
});
