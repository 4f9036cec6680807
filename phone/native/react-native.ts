// Stand-ins for the native modules of React Native and of the packages that the app uses.
import { randomBytes } from 'node:crypto';
import type { Phone } from '../phone.ts';

/**
 * Spread into modules that the app subscribes to. Subscribing works, but nothing is remembered, so
 * no event is ever sent from here.
 */
const listening = { addListener() {}, removeListeners() {} };
/** The height of the system's bars. */
export const insets = { top: 24, right: 0, bottom: 16, left: 0 };

/**
 * Only the part of an animation's settings that decides its end: the final value, and -1
 * iterations for one that repeats forever.
 */
interface Animation {
  toValue: number;
  iterations?: number;
}
const ignored = () => {};
/** Animations are at their end at once. */
const animations = (phone: Phone) => ({
  ...listening,
  startOperationBatch: ignored,
  finishOperationBatch: ignored,
  createAnimatedNode: ignored,
  updateAnimatedNodeConfig: ignored,
  getValue: ignored,
  startListeningToAnimatedNodeValue: ignored,
  stopListeningToAnimatedNodeValue: ignored,
  connectAnimatedNodes: ignored,
  disconnectAnimatedNodes: ignored,
  // Skips all steps between and reports the final value through `phone.later`. An endless
  // animation never calls `end`; if it did, code that waits for the end would go on while the
  // animation should still be running.
  startAnimatingNode: (
    _id: number,
    _node: number,
    { toValue, iterations }: Animation,
    end: (result: object) => void,
  ) => {
    if (iterations !== -1) phone.later(() => end({ finished: true, value: toValue }));
  },
  stopAnimation: ignored,
  setAnimatedNodeValue: ignored,
  setAnimatedNodeOffset: ignored,
  flattenAnimatedNodeOffset: ignored,
  extractAnimatedNodeOffset: ignored,
  connectAnimatedNodeToView: ignored,
  connectAnimatedNodeToShadowNodeFamily: ignored,
  disconnectAnimatedNodeFromView: ignored,
  restoreDefaultValues: ignored,
  dropAnimatedNode: ignored,
  addAnimatedEventToView: ignored,
  removeAnimatedEventFromView: ignored,
});

/** The modules by the names under which React Native asks for them. It reports those that are missing. */
export function native_modules(phone: Phone) {
  // `entries` is the phone's own map, not a copy: what the app stores below stays with the phone
  // and is there for the next set of modules made from it.
  const { system, size, entries } = phone;
  const window = { ...size, scale: 2, fontScale: 1 };
  // Makes a method that answers through a callback: `is(false)` gives a function that calls its
  // `answer` with false at once.
  const is = (value: boolean) => (answer: (value: boolean) => void) => answer(value);
  // Answers in the form that storage callbacks expect, with the error first; null means success.
  // Going through `phone.later` keeps the answer out of the call that asked.
  const found = (answer: (error: null, value?: unknown) => void, value?: unknown) =>
    phone.later(() => answer(null, value));
  /** Android's dialogs for a date or a time. The app can give them a third button, which the user chooses by its label. */
  const picker = (kind: 'date' | 'time') => ({
    open: ({ dialogButtons }: { dialogButtons: { neutral: { label?: string } } }) =>
      phone.system_sheet(kind, chosen => {
        // Compares the choice with the label of the third button. The check of `chosen` comes
        // first because a dialog without such a button has no label: a dismissal would then equal
        // it, undefined on both sides, and pass for a press.
        const is_third = !!chosen && chosen === dialogButtons.neutral.label;
        // If the label is "Clear" and the user chooses "Clear", the action is
        // `neutralButtonAction` with timestamp 0. Any other choice must be a text that `Date` can
        // parse; for a date it gives `dateSetAction` and the time in milliseconds. No choice gives
        // `dismissedAction`.
        return {
          action: is_third ? 'neutralButtonAction' : chosen ? `${kind}SetAction` : 'dismissedAction',
          timestamp: chosen && !is_third ? new Date(chosen).getTime() : 0,
          utcOffset: 0,
        };
      }),
    dismiss: async () => phone.dismiss(kind),
  });
  // Nothing is opened; the address is only recorded. Android's and iOS's modules share this
  // function, so a link leaves the same trace on both.
  const open_url = async (url: string) => void phone.opened.push(url);
  return {
    NativeMicrotasksCxx: { queueMicrotask },
    NativeReactNativeFeatureFlagsCxx: {},
    NativeIdleCallbacksCxx: {
      // The time left is always 50, so work that checks its deadline between steps never sees it
      // run out and finishes in one go.
      requestIdleCallback: (run: (deadline: object) => void) =>
        phone.later(() => run({ didTimeout: false, timeRemaining: () => 50 })),
      // Hands the id straight to `clearTimeout`, so `phone.later` has to return a timer for
      // cancelling to work.
      cancelIdleCallback: (timer: number) => clearTimeout(timer),
    },
    PlatformConstants: {
      getConstants: () => ({
        isTesting: false,
        reactNativeVersion: { major: 0, minor: 85, patch: 3 },
        ...(system === 'ios'
          ? { osVersion: '26.0', systemName: 'iOS', interfaceIdiom: 'phone', forceTouchAvailable: false }
          : {
              Version: 36,
              Release: '16',
              Serial: '',
              Fingerprint: '',
              Model: '',
              Brand: '',
              uiMode: 'normal',
            }),
      }),
    },
    DeviceInfo: { getConstants: () => ({ Dimensions: { window, screen: window } }) },
    SourceCode: { getConstants: () => ({ scriptURL: 'file:///app/index.bundle' }) },
    I18nManager: { getConstants: () => ({ isRTL: false, doLeftAndRightSwapInRTL: true }) },
    ExceptionsManager: {
      // Collects errors instead of showing them. The message is followed by the names of at most
      // 12 callers, innermost first as in the stack: "Oops", then "in save, press". A missing
      // stack leaves the list empty.
      reportException: ({ message, stack }: { message: string; stack?: { methodName: string }[] }) => {
        const callers = (stack ?? []).slice(0, 12).map(({ methodName }) => methodName);
        phone.errors.push(`${message}\n  in ${callers.join(', ')}`);
      },
    },
    StatusBarManager: {
      // Takes the same number as the safe area below, so that both ways of asking for the bar's
      // height agree.
      getConstants: () => ({ HEIGHT: insets.top, DEFAULT_BACKGROUND_COLOR: 0 }),
      setColor() {},
      setTranslucent() {},
      setStyle() {},
      setHidden() {},
      setNetworkActivityIndicatorVisible() {},
      ...listening,
    },
    AppState: {
      getConstants: () => ({ initialAppState: 'active' }),
      getCurrentAppState: (answer: (state: object) => void) => answer({ app_state: 'active' }),
      ...listening,
    },
    NativeAnimatedModule: animations(phone),
    NativeAnimatedTurboModule: animations(phone),
    Appearance: { getColorScheme: () => 'light', setColorScheme() {}, ...listening },
    AccessibilityInfo: {
      isReduceMotionEnabled: is(false),
      isTouchExplorationEnabled: is(false),
      announceForAccessibility: (text: string) => void phone.announced.push(text),
      setAccessibilityFocus() {},
    },
    AccessibilityManager: {
      getCurrentReduceMotionState: is(false),
      getCurrentVoiceOverState: is(false),
      // Both systems' announcements end up in `phone.announced`, in the order they were made. The
      // variant with options keeps the text only.
      announceForAccessibility: (text: string) => void phone.announced.push(text),
      announceForAccessibilityWithOptions: (text: string) => void phone.announced.push(text),
      setAccessibilityFocus() {},
      ...listening,
    },
    KeyboardObserver: listening,
    DeviceEventManager: { invokeDefaultBackPressHandler: () => phone.leave() },
    SoundManager: { playTouchSound() {} },
    IntentAndroid: { getInitialURL: async () => null, openURL: open_url, openSettings: async () => {} },
    LinkingManager: {
      getInitialURL: async () => null,
      openURL: open_url,
      openSettings: async () => {},
      ...listening,
    },
    ImageLoader: { getSize: async () => [320, 240], prefetchImage: async () => true },
    ...phone.network.modules(system),

    RNCAsyncStorage: {
      // Gives a pair for each name asked for, in the same order, with null where nothing is
      // stored.
      multiGet: (names: string[], answer: () => void) =>
        found(
          answer,
          names.map(name => [name, entries.get(name) ?? null]),
        ),
      // The map changes during the call and only the answer comes later, so a read that follows at
      // once already finds the new text. If a name occurs twice, the last text stays.
      multiSet: (pairs: [string, string][], answer: () => void) => {
        for (const [name, text] of pairs) entries.set(name, text);
        found(answer);
      },
      // Names that aren't stored are passed over without an error.
      multiRemove: (names: string[], answer: () => void) => {
        for (const name of names) entries.delete(name);
        found(answer);
      },
      // The list is made at the time of the call; names added before the answer arrives are not in
      // it.
      getAllKeys: (answer: () => void) => found(answer, [...entries.keys()]),
    },
    RNCNetInfo: {
      configure() {},
      // Asks the phone anew on each call, so a change of the network shows at the next question.
      // No event announces it, since `listening` keeps no listeners.
      getCurrentState: async () => phone.network_state(),
      ...listening,
    },
    RNCSafeAreaContext: {
      // The frame covers the whole screen, bars included; the insets say how much of it they take
      // up.
      getConstants: () => ({ initialWindowMetrics: { insets, frame: { x: 0, y: 0, ...size } } }),
    },
    RNGetRandomValues: { getRandomBase64: (count: number) => randomBytes(count).toString('base64') },
    KeyboardController: {
      getConstants: () => ({ keyboardBorderRadius: 0 }),
      setInputMode() {},
      setDefaultMode() {},
      preload() {},
      dismiss: () => phone.close_keyboard(),
      viewPositionInWindow: async () => ({ x: 0, y: 0, ...size }),
      ...listening,
    },
    RNSModule: {},
    RNGestureHandlerModule: {
      install: () => true,
      // Handlers are accepted and forgotten, so this module never recognizes a gesture or reports
      // one.
      createGestureHandler() {},
      attachGestureHandler() {},
      updateGestureHandler() {},
      dropGestureHandler() {},
      flushOperations() {},
      handleSetJSResponder() {},
      handleClearJSResponder() {},
      ...listening,
    },
    RNCWebViewModule: { shouldStartLoadWithLockIdentifier() {} },
    RNCDatePicker: picker('date'),
    RNCTimePicker: picker('time'),
    RNCMaterialDatePicker: picker('date'),
    RNCMaterialTimePicker: picker('time'),
    OPSQLite: { getConstants: () => ({}), install: () => true },
    WorkletsModule: {},
  };
}
