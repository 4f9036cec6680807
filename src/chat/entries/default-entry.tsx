/*
 * Draws one conversation entry by choosing a layout from its state, type and author. The checks
 * run from the most special case to the plainest: work in progress, files, the user's own
 * messages, cards, colleagues, and last the labelled assistant message. Cards and assistant
 * messages share one switch on the content type. What the user picks on a card travels back up
 * through onEntryClick, as a copy of the entry with the choice added. The exported component is
 * memoized with its own comparison, so a newly drawn prop has to join that list before a change of
 * it causes a redraw.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { ChatEntryClick, ConversationEntry } from '../../../core';
import { useTranslate } from '../../hooks/translate';
import { Icon, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { PlainText } from '../long-text';
import { MarkdownChatEntry } from '../markdown';
import { EntryHeader, Pill, Spinner } from '../parts';
import { TimeOf } from '../time-marks';
import type { EntryProps } from '../types';
import { AttachmentChatEntry } from './attachment';
import { ColleagueBubble } from './colleague';
import { PlanApprovalChatEntry } from './plan-approval';
import { HITLQuestionChatEntry } from './question';
import { Said } from './said';
import { UserActionChatEntry } from './user-action';
import { ViewLinkChatEntry } from './view-link';

/** Types of entries that are drawn as a card, without the label "Assistant". */
const CARD_CONTENT_TYPES = new Set(['user_action', 'hitl_question', 'hitl_approval', 'view_link']);

interface DefaultChatEntryProps extends EntryProps {
  entry: ConversationEntry;
}

/**
 * Draws the body of an entry without a name or time above it. Cards use it alone, while an
 * assistant message puts its header and the tool line above it.
 */
function AssistantContent({
  entry,
  answer,
  planModeActive,
  onEntryClick,
  focusComposer,
  currentViewId,
}: DefaultChatEntryProps) {
  const { colors } = useTokens();
  const { content, status } = entry;
  // Sends a copy of the entry with the choice laid over it, so the entry in the list is not
  // changed. For example, a typed reply "4" arrives as all fields of the entry plus text_response
  // "4". The result of onEntryClick is returned because the question and approval cards hand it to
  // their send function. Without a handler it is undefined.
  const choose = (choice: Partial<ChatEntryClick>) => onEntryClick?.({ ...entry, ...choice });
  switch (entry.content_type) {
    case 'md':
      return <MarkdownChatEntry content={content} />;
    // An action has nothing to choose, so the click passes the entry itself and not a copy with
    // extra fields.
    case 'user_action':
      return (
        <UserActionChatEntry
          {...{ icon: entry.icon, content, status, success_message: entry.success_message }}
          busy={entry.busy}
          onActionClick={() => onEntryClick?.(entry)}
        />
      );
    case 'view_link':
      return (
        <ViewLinkChatEntry
          entry={entry}
          currentViewId={currentViewId}
          onAction={view_link_action => choose({ view_link_action })}
        />
      );
    // Null lists become undefined here because the card's default values apply only to undefined,
    // and a null would reach its code that reads the lists. A missing or null allow_text counts as
    // allowed; only an explicit false forbids typing.
    case 'hitl_question':
      return (
        <HITLQuestionChatEntry
          id={entry.id}
          question={content}
          questions={entry.questions ?? undefined}
          options={entry.options ?? undefined}
          allow_text={entry.allow_text !== false}
          status={status}
          answer={answer}
          onOptionSelect={selected_option => choose({ selected_option })}
          onTextSubmit={text_response => choose({ text_response })}
          onWizardSubmit={hitl_wizard_answers => choose({ hitl_wizard_answers })}
        />
      );
    // Each button of the approval card becomes one hitl_action, which tells the receiver of the
    // click what was pressed. Only a rejection and a request for changes carry words with them,
    // under the separate names reason and feedback.
    case 'hitl_approval':
      return (
        <PlanApprovalChatEntry
          id={entry.id}
          {...{ content, status, tool_name: entry.tool_name, plan_id: entry.plan_id }}
          plan_mode_active={planModeActive}
          onFocusComposer={focusComposer}
          onApprove={() => choose({ hitl_action: 'approve' })}
          onReject={reason => choose({ hitl_action: 'reject', reason })}
          onRequestChanges={feedback => choose({ hitl_action: 'request_changes', feedback })}
          onOpenPlan={() => choose({ hitl_action: 'open_plan' })}
          onBuild={() => choose({ hitl_action: 'build' })}
        />
      );
    // Entries without a content type end here too, as does a type that has no case above. Their
    // content is shown as it is, without Markdown.
    default:
      return <PlainText text={content} style={[typography.body, { color: colors.text.secondary }]} />;
  }
}

/**
 * Stands in for an entry whose work still runs. Content that has already arrived takes the place
 * of the general text, so an entry with "Reading files" shows that next to the spinner.
 */
function WorkingRow({ entry }: { entry: ConversationEntry }) {
  const { colors } = useTokens();
  const translate = useTranslate();
  return (
    <View style={styles.entry}>
      <EntryHeader label={entry.author_name || translate('Assistant')} />
      <View style={styles.row}>
        <Spinner />
        <Text style={[styles.working, { color: colors.text.muted }]}>
          {entry.content || translate('Working…')}
        </Text>
      </View>
    </View>
  );
}

/**
 * Draws the user's own text with its delivery state. A message that continues the previous one
 * gets no name. The states sending, waiting and failed each add one mark, and another or missing
 * value adds none. Only a failed message offers to send again or discard, and both pass the whole
 * entry so that the receiver can find it.
 */
function UserBubble({ entry, continues, copyToClipboard, onResend, onDiscard }: DefaultChatEntryProps) {
  const { colors } = useTokens();
  const translate = useTranslate();
  const { bg, border, fg } = colors.state.info;
  return (
    <View style={[styles.bubble, { backgroundColor: bg, borderColor: border }]}>
      <Said
        name={continues ? undefined : entry.author_name || translate('You')}
        ink={fg}
        text={entry.content}
        timestamp={entry.timestamp}
        onCopy={() => copyToClipboard?.(entry.content)}
      />
      {entry.delivery === 'sending' ? (
        <View role="img" aria-label={translate('Sending…')} style={styles.sending}>
          <Icon name="schedule" size={12} color={colors.text.muted} />
        </View>
      ) : null}
      {entry.delivery === 'waiting' ? (
        <Text style={[typography.caption, { color: colors.text.muted }]}>
          {translate('Waiting for the connection…')}
        </Text>
      ) : null}
      {entry.delivery === 'failed' ? (
        <View style={styles.unsent}>
          <Pressable role="button" hitSlop={8} onPress={() => onResend?.(entry)} style={styles.row}>
            <Icon name="error-outline" size={14} color={colors.state.error.fg} />
            <Text style={[typography.caption, { color: colors.state.error.fg }]}>
              {translate('Not sent. Press to try again.')}
            </Text>
          </Pressable>
          <Pressable role="button" hitSlop={8} onPress={() => onDiscard?.(entry)}>
            <Text style={[typography.caption, { color: colors.text.muted }]}>{translate('Discard')}</Text>
          </Pressable>
        </View>
      ) : null}
    </View>
  );
}

/** Draws a message, a file, or a card that waits for the user. */
function DrawnEntry(props: DefaultChatEntryProps) {
  // The order of the returns below decides the result, since one entry can meet several of the
  // conditions.
  const { entry, copyToClipboard, onEntryClick } = props;
  const { colors } = useTokens();
  const translate = useTranslate();
  const { role, content, content_type, tool_used } = entry;
  // This comes before the checks of type and role, so an unfinished entry shows the spinner
  // whatever it will become.
  if (entry.status_state === 'working') return <WorkingRow entry={entry} />;
  // Files are handled before the role is looked at. Otherwise a file sent by the user would be
  // drawn as a text bubble and a colleague's as a message, both without the attachment.
  if (content_type === 'attachment') {
    const author = entry.author_name || translate(role === 'user' ? 'You' : 'Assistant');
    // The user's files sit on the right and a colleague's are indented. For an agent the
    // expression gives false, which React Native ignores in a style list.
    return (
      <View style={[styles.entry, role === 'user' ? styles.own : entry.kind === 'human' && styles.colleague]}>
        {props.continues ? null : (
          <View style={styles.row}>
            <Icon name="attach-file" size={14} color={colors.text.muted} />
            <Text style={[styles.label, { color: colors.text.muted }]}>
              {author} {translate('attached')}
            </Text>
            <TimeOf timestamp={entry.timestamp} />
          </View>
        )}
        <AttachmentChatEntry
          attachment_id={entry.attachment_id}
          attachment_name={entry.attachment_name || content}
          mime_type={entry.mime_type}
          onClick={onEntryClick}
        />
      </View>
    );
  }
  // The role goes before the card types, so an entry of the user is a bubble even if its type
  // names a card.
  if (role === 'user') return <UserBubble {...props} />;
  // Cards leave before the check for a human author, which would turn them into a colleague's
  // bubble. The empty string replaces a missing type only for the lookup and is not in the set.
  if (CARD_CONTENT_TYPES.has(content_type ?? '')) return <AssistantContent {...props} />;
  if (entry.kind === 'human')
    return <ColleagueBubble {...{ entry, copyToClipboard }} continues={props.continues} />;
  // The header gets a copy function only for Markdown with some content. Plain text, and Markdown
  // that is still empty, get none.
  const can_copy = content_type === 'md' && !!content;
  return (
    <View style={styles.entry}>
      <EntryHeader
        label={translate('Assistant')}
        timestamp={entry.timestamp}
        onCopy={can_copy ? () => copyToClipboard?.(content) : undefined}
      />
      {tool_used ? (
        <View style={styles.row}>
          <Icon name="check-circle" size={14} color={colors.state.info.fg} />
          <Pill {...colors.state.info}>
            {translate('Tool used')}: {tool_used}
          </Pill>
        </View>
      ) : null}
      <AssistantContent {...props} />
    </View>
  );
}

/** Draws an entry again only if a prop that it shows has changed, not the functions that read sessions. */
export const DefaultChatEntry = memo(
  DrawnEntry,
  (before, after) =>
    before.entry === after.entry &&
    before.continues === after.continues &&
    before.answer === after.answer &&
    before.copyToClipboard === after.copyToClipboard &&
    before.onEntryClick === after.onEntryClick &&
    before.currentViewId === after.currentViewId &&
    before.planModeActive === after.planModeActive,
);

/**
 * A file of the user has a real width, while a text bubble only has limits and shrinks to its
 * text. In a list 400 wide the file takes 352, which is 88%, and from about 478 on it stays at
 * 420.
 */
const styles = StyleSheet.create({
  entry: { gap: spacing.xs },
  // Lines up with text messages, which have an avatar on their left.
  colleague: { marginLeft: 36 },
  own: { alignSelf: 'flex-end', alignItems: 'flex-end', width: '88%', maxWidth: 420 },
  row: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
  // Outside the bubble: the icon mostly shows for a moment, and must not move the messages around it.
  sending: { position: 'absolute', left: -20, bottom: 4 },
  unsent: { flexDirection: 'row', flexWrap: 'wrap', columnGap: spacing.lg, rowGap: spacing.xs },
  label: { ...typography.labelSmall, fontWeight: '600', flexShrink: 1 },
  working: { ...typography.body, fontStyle: 'italic', flex: 1 },
  bubble: {
    alignSelf: 'flex-end',
    minWidth: 120,
    maxWidth: '88%',
    borderLeftWidth: 3,
    borderRadius: radii.lg,
    paddingVertical: spacing.sm,
    paddingHorizontal: spacing.md,
    gap: 2,
  },
});
