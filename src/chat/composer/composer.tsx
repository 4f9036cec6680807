import { runInAction } from 'mobx';
import { observer } from 'mobx-react-lite';
import { type RefObject, useContext, useEffect, useRef } from 'react';
import { StyleSheet, Text, TextInput, View } from 'react-native';
import { type ConversationEntry, type Draft, isSessionRunStale } from '../../../core';
import { buildMentions } from '../../../core/agents/rooms/mentions';
import { is_object } from '../../../core/session/requests/answers';
import { useTranslate } from '../../hooks/translate';
import { alert } from '../../host/alerts';
import { useGrowingInput } from '../../host/growing-input';
import { fills_row, Icon, IconButton, no_outline, radii, spacing, typography, useTokens } from '../../ui';
import { Pressable } from '../../ui/pressable';
import { was_refused } from '../delivery';
import { FoldedContext } from '../folding';
import type { SurfaceController } from '../types';
import { add_file, ready_files, upload_file } from './attachments';
import { find_awaited } from './awaited';
import { AttachmentChips, MentionList } from './chips';
import { useMentions } from './mentions';
import { useReply } from './replying';
import { Control, SessionControls, target_required } from './session-controls';

export type FocusSlot = RefObject<(() => void) | null>;

export interface UnifiedComposerProps {
  controller: SurfaceController;
  placeholder?: string;
  disabled?: boolean;
  maxLength?: number;
  showCharacterCount?: boolean;
  /** Receives a function that moves the focus into the text field. */
  composerFocusRef?: FocusSlot;
}

/** The text field of a conversation, with the files, mentions and settings of the next message. */
export const UnifiedComposer = observer(
  ({
    controller,
    placeholder = 'Write a message… use @ to mention',
    disabled = false,
    maxLength = 2000,
    showCharacterCount = true,
    composerFocusRef,
  }: UnifiedComposerProps) => {
    const translate = useTranslate();
    const { colors } = useTokens();
    const input = useRef<TextInput>(null);
    // Drafts are stored outside this component, so they survive a change of view and a restart of the app.
    const { unsent } = controller;
    const { text, files } = unsent;
    const set_text = (now: string) => runInAction(() => (unsent.text = now));
    const mentions = useMentions(controller);

    const { capabilities, loading } = controller;
    const busy = controller.generating ?? loading;
    const { question, approval } = find_awaited(controller);
    const { to: answered, choose: choose_reply } = useReply(approval, text.trim(), {
      has_begun: !!text.trim() || files.length > 0,
      is_room: capabilities.mentions,
    });

    // The card of an approval calls this when the user wants to type an answer to it.
    const write_reply = useRef<() => void>(undefined);
    write_reply.current = () => {
      choose_reply(true);
      input.current?.focus();
    };
    useEffect(() => {
      if (!composerFocusRef) return;
      composerFocusRef.current = () => write_reply.current?.();
      return () => {
        composerFocusRef.current = null;
      };
    }, [composerFocusRef]);

    const rich = !!(
      capabilities.composeAttachments ||
      capabilities.teamPicker ||
      capabilities.planMode ||
      capabilities.cancel
    );
    // Messages to people wait in a queue, so the user can write the next one while the last is being sent.
    const sends_in_turn = !capabilities.cancel;
    const too_long = rich && text.length > maxLength;
    const locked = disabled || question;
    // A photo needs no text. The server does, so the file's name stands for it.
    const words_of = ({ text, files }: Pick<Draft, 'text' | 'files'>) =>
      text.trim() ||
      (answered
        ? ''
        : ready_files(files)
            .map(({ name }) => name)
            .join(', '));
    const sendable =
      !!words_of(unsent) &&
      !locked &&
      !too_long &&
      !files.some(({ uploading }) => uploading) &&
      (!!approval || ((!busy || sends_in_turn) && !target_required(controller)));
    const text_height = useContext(FoldedContext);
    // With the keyboard open, a small phone has room for one line.
    const invitation = text_height === undefined ? placeholder : 'Message';
    const hint = translate(
      !answered
        ? invitation
        : answered.plan_id
          ? 'Reply to refine the plan, or use the buttons above…'
          : 'Type a reason to reject, or use the buttons above…',
    );
    useGrowingInput(input, text, hint);

    function change(now: string) {
      mentions.typed(text, now);
      set_text(now);
    }

    const reply = (to: ConversationEntry, words: string) =>
      controller.on_entry_click({
        ...to,
        ...(to.plan_id
          ? { hitl_action: 'request_changes', feedback: words }
          : { hitl_action: 'reject', reason: words }),
      });

    /**
     * Sends a message. True if the server refused it, so that the text belongs back in the composer. After
     * other failures, the message stays in the transcript, which offers to send it again.
     */
    async function was_withdrawn(words: string, draft: Draft) {
      const attachments = ready_files(draft.files);
      const answer = await controller
        .submit(words, {
          ...(capabilities.mentions && { mentions: buildMentions(words, draft.mentions) }),
          ...(capabilities.composeAttachments && {
            attachment_ids: attachments.map(({ id }) => id),
            attachments,
          }),
        })
        .catch(() => undefined);
      return is_object(answer) && !!answer.refused;
    }

    function submit() {
      if (!sendable) return;
      const missing = answered ? [] : files.filter(({ error }) => error);
      if (!missing.length) return void send();
      alert(translate('Send without the file?'), missing.map(({ name }) => name).join('\n'), [
        { text: translate('Cancel'), style: 'cancel' },
        { text: translate('Send'), onPress: () => void send() },
      ]);
    }

    async function send() {
      // A second quick press may come before the component is drawn again. The text is already sent by then.
      const words = words_of(unsent);
      if (!words) return;
      const { files: chosen, ...said } = unsent.take_draft();
      // The answer to an approval can't carry files, so they stay for the next message.
      if (answered) unsent.give_back({ text: '', mentions: [], files: chosen });
      const draft = { ...said, files: answered ? [] : chosen };
      mentions.close();
      const came_back = answered ? was_refused(reply(answered, words)) : was_withdrawn(words, draft);
      if (!(await came_back)) return;
      unsent.give_back(draft);
      if (answered) choose_reply(true);
    }

    // If no option of a question fits, the user can only stop the agent.
    const stopping = capabilities.cancel && (question || (busy && !approval));
    return (
      <View style={styles.composer}>
        <MentionList
          items={mentions.items}
          onChoose={item => {
            set_text(mentions.insert(text, item));
            input.current?.focus();
          }}
        />
        <AttachmentChips
          files={files}
          onRetry={file => upload_file(controller, file)}
          onRemove={file => unsent.remove_file(file)}
        />
        {approval && text.trim() ? (
          <Control
            role="checkbox"
            checked={!!answered}
            icon={answered ? 'check-box' : 'check-box-outline-blank'}
            label={translate(approval.plan_id ? 'Reply to the plan' : 'Reject with this reason')}
            color={answered ? colors.primary : undefined}
            onPress={() => choose_reply(!answered)}
          />
        ) : null}
        <View
          style={[
            styles.row,
            {
              borderColor: too_long ? colors.state.error.border : colors.border.default,
              backgroundColor: locked ? colors.surface.readonly : colors.surface.default,
            },
          ]}
        >
          {capabilities.composeAttachments ? (
            <IconButton
              name="attach-file"
              size={22}
              color="muted"
              label={translate('Add file')}
              disabled={locked || !!answered}
              containerStyle={styles.side}
              onPress={() => void add_file(controller)}
            />
          ) : null}
          <TextInput
            ref={input}
            multiline
            value={text}
            editable={!locked}
            aria-label={translate('Message')}
            placeholder={hint}
            placeholderTextColor={colors.text.muted}
            onChangeText={change}
            style={[
              styles.input,
              no_outline,
              { color: colors.text.primary },
              text_height !== undefined && { maxHeight: Math.min(text_height, styles.input.maxHeight) },
            ]}
          />
          {stopping ? (
            <SendButton
              icon="stop"
              label={translate(
                isSessionRunStale(controller.session_metadata) ? 'Reset stuck session' : 'Stop',
              )}
              color={colors.state.error.border}
              onPress={() => void controller.cancel_current_run?.()}
            />
          ) : (
            <SendButton
              icon="send"
              label={translate('Send')}
              color={sendable ? colors.primary : undefined}
              onPress={submit}
            />
          )}
        </View>
        {text_height === undefined || too_long || target_required(controller) ? (
          <View style={styles.foot}>
            <SessionControls controller={controller} disabled={disabled} />
            {rich && showCharacterCount ? (
              <Text style={[styles.counter, { color: too_long ? colors.state.error.fg : colors.text.muted }]}>
                {text.length}/{maxLength}
              </Text>
            ) : null}
          </View>
        ) : null}
      </View>
    );
  },
);

/** The round button beside the text field. Without a `color` it is disabled. */
function SendButton({
  icon,
  label,
  color,
  onPress,
}: {
  icon: 'send' | 'stop';
  label: string;
  color?: string;
  onPress: () => void;
}) {
  const { colors } = useTokens();
  return (
    <Pressable
      role="button"
      aria-label={label}
      aria-disabled={!color}
      disabled={!color}
      onPress={onPress}
      style={[styles.send, { backgroundColor: color ?? colors.surface.readonly }]}
    >
      <Icon name={icon} size={20} color={color ? colors.text.inverse : colors.text.muted} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  composer: { gap: spacing.sm, paddingHorizontal: spacing.md, paddingVertical: spacing.sm, zIndex: 1 },
  row: { flexDirection: 'row', alignItems: 'flex-end', borderWidth: 1, borderRadius: 24, padding: 3 },
  foot: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  counter: { ...typography.caption, marginLeft: 'auto' },
  side: { minWidth: 40, minHeight: 40 },
  input: {
    // Phone browsers zoom into text fields with letters smaller than 16 points.
    ...typography.body,
    fontSize: 16,
    ...fills_row,
    minHeight: 40,
    maxHeight: 140,
    paddingHorizontal: spacing.sm,
    paddingTop: 9,
    paddingBottom: 9,
  },
  send: {
    width: 40,
    height: 40,
    borderRadius: radii.pill,
    alignItems: 'center',
    justifyContent: 'center',
  },
});
