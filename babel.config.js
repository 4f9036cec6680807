// The phone's own `fetch`. The one that Expo puts in its place never ends, or hands over half an answer, when the line
// breaks after the first bytes.
process.env.EXPO_PUBLIC_USE_RN_FETCH = '1';

module.exports = api => {
  api.cache(true);
  return { presets: [['babel-preset-expo', { decorators: { version: '2023-11' } }]] };
};
