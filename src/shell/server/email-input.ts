/** How e-mail addresses are typed before the server describes any form. */
export const email_input = {
  placeholder: 'name@example.com',
  keyboardType: 'email-address',
  autoCapitalize: 'none',
  autoCorrect: false,
  autoComplete: 'email',
} as const;
