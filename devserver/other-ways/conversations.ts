/*
 * Fills the rows of AI and chat conversations, and the entries nested in them, with null for
 * optional members they lack. In `tables` this comes after `agents`, so the rows that `agents`
 * adds to a session's conversation are filled as well.
 */
import type { Values } from '../http.ts';
import type { OtherWays } from './index.ts';

const optional = `
  tool_usage_id type role content content_type status author_name status_state tool_used attachment_id attachment_name
  mime_type action_type method_name args automatic icon success_message questions options allow_text tool_name plan_id
  plan_view_key plan_summary kind target_view_id record_id domain summary url external tool result thought
  tool_calls_summary transient turn_step_id writes error child_session_uuid delegated delegation_target continued
`;
/**
 * Built once and only spread into new rows, so sharing it is harmless.
 */
const without = Object.fromEntries(
  optional
    .trim()
    .split(/\s+/)
    .map(name => [name, null]),
);

/** Some servers send every possible member of a row, with null for those that aren't set. */
const row = (given: Values): Values => ({
  ...without,
  ...given,
  ...(given.entry && { entry: row(given.entry) }),
  ...(given.entries && { entries: given.entries.map(row) }),
});

/**
 * A missing list stays undefined and so drops out of the JSON. The last path answers with a single
 * row, not a list.
 */
export const conversations: OtherWays = {
  'GET /ai/sessions/:uuid': ({ conversation, ...answer }) => ({
    ...answer,
    conversation: conversation?.map(row),
  }),
  'GET /ai/sessions/:uuid/events': ({ events, ...answer }) => ({ ...answer, events: events?.map(row) }),
  'GET /chat/sessions/:uuid/messages': ({ messages, ...answer }) => ({
    ...answer,
    messages: messages?.map(row),
  }),
  'POST /chat/sessions/:uuid/messages': row,
};
