// Stands in for the native side of React Native's renderer: it keeps the tree of native views, and sends their events.

/** What React Native keeps of a component. It identifies the view in events. */
type Handle = object;

export interface NativeView {
  tag: number;
  /** The native class, such as "RCTView". */
  name: string;
  props: { [name: string]: unknown };
  handle: Handle;
  children: NativeView[];
}

type Send = (handle: Handle, type: string, payload: object) => void;
type Command = (view: NativeView, name: string, args: unknown[]) => void;
type Measured = (...numbers: number[]) => void;

/** Views are immutable for React Native: each change copies a view and its ancestors, and replaces the root's views. */
export class Views {
  private readonly roots = new Map<number, NativeView[]>();
  private readonly latest = new Map<number, NativeView>();
  /** What animations have set last. React Native doesn't know of it. */
  private readonly animated = new Map<number, NativeView['props']>();
  private send: Send = () => {};
  /** Called after each change on the screen. */
  on_change = () => {};

  constructor(
    private readonly size: { width: number; height: number },
    /** Called when the app calls a method of a native view, such as "focus". */
    private readonly on_command: Command,
  ) {}

  get all(): NativeView[] {
    return [...this.roots.values()].flat();
  }

  event(view: NativeView, type: string, payload: object = {}) {
    this.send(view.handle, type, { target: view.tag, ...payload });
  }

  private add(view: NativeView): NativeView {
    this.latest.set(view.tag, view);
    return view;
  }

  private copy(view: NativeView, props?: NativeView['props'], children = [...view.children]): NativeView {
    return this.add({
      ...view,
      props: { ...view.props, ...props, ...this.animated.get(view.tag) },
      children,
    });
  }

  /** Nothing is laid out here: each view fills the screen. */
  private readonly measuring = {
    measure: (_view: NativeView, done: Measured) => done(0, 0, this.size.width, this.size.height, 0, 0),
    measureInWindow: (_view: NativeView, done: Measured) => done(0, 0, this.size.width, this.size.height),
    measureLayout: (_view: NativeView, _relative: NativeView, _failed: () => void, done: Measured) =>
      done(0, 0, this.size.width, this.size.height),
    getBoundingClientRect: () => [0, 0, this.size.width, this.size.height],
    setNativeProps: ({ tag }: NativeView, props: NativeView['props']) => {
      this.animated.set(tag, { ...this.animated.get(tag), ...props });
      Object.assign(this.latest.get(tag)!.props, props);
      this.on_change();
    },
  };

  /** The native module behind the methods of a component's `ref`. */
  elements() {
    return { ...this.measuring, linkRootNode: () => ({}), isConnected: () => true };
  }

  /** The object through which React Native's renderer works on the native views. */
  manager() {
    return {
      ...this.measuring,
      createNode: (tag: number, name: string, _root: number, props: NativeView['props'], handle: Handle) =>
        this.add({ tag, name, props: { ...props }, handle, children: [] }),
      cloneNode: (view: NativeView) => this.copy(view),
      cloneNodeWithNewChildren: (view: NativeView, children: NativeView[] = []) =>
        this.copy(view, undefined, children),
      cloneNodeWithNewProps: (view: NativeView, props: NativeView['props']) => this.copy(view, props),
      cloneNodeWithNewChildrenAndProps: (
        view: NativeView,
        ...[first, second]: [NativeView['props']] | [NativeView[], NativeView['props']]
      ) =>
        second
          ? this.copy(view, second, first as NativeView[])
          : this.copy(view, first as NativeView['props'], []),
      createChildSet: (): NativeView[] => [],
      appendChild(parent: NativeView, child: NativeView) {
        parent.children.push(child);
        return parent;
      },
      appendChildToSet: (views: NativeView[], child: NativeView) => void views.push(child),
      completeRoot: (root: number, views: NativeView[]) => {
        this.roots.set(root, views);
        this.on_change();
      },
      registerEventHandler: (send: Send) => {
        this.send = send;
      },
      dispatchCommand: this.on_command,
      configureNextLayoutAnimation: (_config: object, ended: () => void) => ended(),
      findShadowNodeByTag_DEPRECATED: (tag: number) => this.latest.get(tag),
      sendAccessibilityEvent() {},
      setIsJSResponder() {},
      findNodeAtPoint() {},
      unstable_DefaultEventPriority: 32,
      unstable_DiscreteEventPriority: 2,
      unstable_ContinuousEventPriority: 8,
      unstable_IdleEventPriority: 268_435_456,
      // Presses and typing update the screen before the next event.
      unstable_getCurrentEventPriority: () => 2,
    };
  }
}
