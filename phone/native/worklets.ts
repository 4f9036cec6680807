// Stands in for the second engine, in which animations run. Here their functions run in the app's own engine, but are
// made from their source text as on a phone.
import type { Phone } from '../phone.ts';

type Kind = 'value' | 'array' | 'worklet' | 'initializer';

/** A value on its way to the other engine. The values inside it are packed, too. */
class Packed {
  private made?: { value: unknown };

  constructor(
    private readonly kind: Kind,
    private readonly content: unknown,
    private readonly evaluate: (code: string) => (this: object) => unknown,
  ) {}

  private make(): unknown {
    const members = () =>
      Object.fromEntries(
        Object.entries(this.content as object).map(([name, value]) => [name, unpack(value)]),
      ) as { __init(): unknown; __initData: { code: string } };
    if (this.kind === 'value') return this.content;
    if (this.kind === 'array') return (this.content as unknown[]).map(unpack);
    if (this.kind === 'initializer') return members().__init();
    const worklet = members();
    const own = this.evaluate(worklet.__initData.code);
    // The text of a recursive function finds itself by this name.
    const self: object = Object.assign(own.bind(Object.assign(worklet, { _recur: () => {} })), worklet);
    return Object.assign(worklet, { _recur: self })._recur;
  }

  get value() {
    this.made ??= { value: this.make() };
    return this.made.value;
  }
}

const unpack = (value: unknown): unknown => (value instanceof Packed ? value.value : value);

/** The native module that sends functions to the other engine. */
export function worklets(phone: Phone, evaluate: (code: string) => never) {
  const pack =
    (kind: Kind = 'value') =>
    (content?: unknown) =>
      new Packed(kind, content, evaluate);
  const run = (worklet: Packed) => (worklet.value as () => unknown)();
  const value = pack();
  return {
    createSerializable: value,
    createSerializableString: value,
    createSerializableNumber: value,
    createSerializableBoolean: value,
    createSerializableBigInt: value,
    createSerializableUndefined: () => value(undefined),
    createSerializableNull: () => value(null),
    createSerializableFunction: value,
    createSerializableHostObject: value,
    createSerializableArray: pack('array'),
    // The app's own object, as there is no other engine: animated values must stay the same ones.
    createSerializableObject: (_copy: object, _keeps: boolean, own: object) => value(own),
    createSerializableInitializer: pack('initializer'),
    createSerializableWorklet: pack('worklet'),
    registerCustomSerializable() {},
    // What is sent while the app loads sets up the other engine, and would break the app's own.
    scheduleOnUI: (worklet: Packed) => void (phone.is_running && phone.later(() => run(worklet))),
    runOnUISync: (worklet: Packed) => (phone.is_running ? run(worklet) : undefined),
    getStaticFeatureFlag: () => false,
    setDynamicFeatureFlag() {},
    getUIRuntimeHolder: () => ({}),
    getUISchedulerHolder: () => ({}),
  };
}
