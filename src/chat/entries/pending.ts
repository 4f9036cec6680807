/** Questions, approvals and actions are open until the server gives them a status. */
export const is_pending = (status?: string | null) => status == null || status === 'pending';
