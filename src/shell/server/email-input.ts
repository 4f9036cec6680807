/** Properties of the e-mail inputs in the app's own forms. */
export const email_input = {
  placeholder: 'name@example.com',
  keyboardType: 'email-address',
  autoCapitalize: 'none',
  autoCorrect: false,
  autoComplete: 'email',
} as const;
