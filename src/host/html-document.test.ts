import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { html_document } from './html-document';

/**
 * A frame that takes on the height that its page has reported when the browser draws next. `content` gives the height of
 * the page's body, or NaN until the browser has laid it out. The page gets its "load" event, which waits for all
 * pictures, only if the test calls `load`.
 */
class Frame {
  innerWidth = 300;
  innerHeight = 0;
  private readonly heard = new Map<string, () => void>();
  reported: number | undefined;
  private told = 0;
  private shown = 0;
  private look = () => {};

  constructor(public content: (frame: number) => number) {
    const body = {
      getClientRects: () => [{ height: this.content(this.innerHeight) }].filter(({ height }) => height >= 0),
    };
    const document = { documentElement: { querySelector: () => body }, getElementById: () => null };
    const frame = this;
    const window = {
      document,
      ReactNativeWebView: {
        postMessage: (text: string) => {
          this.reported = JSON.parse(text).height;
        },
      },
      addEventListener: (type: string, listener: () => void) => this.heard.set(type, listener),
      ResizeObserver: class {
        constructor(look: () => void) {
          frame.look = look;
        }
        observe() {}
      },
    };
    for (const name of ['innerWidth', 'innerHeight'] as const)
      Object.defineProperty(window, name, { get: () => this[name] });
    const [, script] = /<script[^>]*>([\s\S]*?)<\/script>/.exec(html_document('', undefined, 'k'))!;
    runInNewContext(script!, Object.assign(window, { window }));
    this.heard.get('DOMContentLoaded')!();
  }
  load() {
    this.heard.get('load')?.();
  }
  /** Lets the browser draw until nothing changes. A busy browser tells the page of its new size late, or not at all. */
  draw(is_busy: boolean) {
    for (let times = 0; times < 50; times++) {
      const innerHeight = (this.innerHeight = this.reported ?? 0);
      const height = this.content(innerHeight);
      if (innerHeight === this.told && height === this.shown) break;
      if (innerHeight !== this.told && !is_busy) this.heard.get('resize')?.();
      if (height !== this.shown) this.look();
      this.told = innerHeight;
      this.shown = height;
    }
    return this.innerHeight;
  }
}

test.each([true, false])(
  'a frame does not grow forever with a page that is always higher; busy browser: %s',
  is_busy => {
    const frame = new Frame(height => height + 20);
    expect(frame.draw(is_busy)).toBeLessThan(100);
  },
);

test('a page that the browser has not laid out yet keeps the height of its frame', () => {
  const frame = new Frame(() => NaN);
  expect(frame.reported).toBe(undefined);
  frame.content = () => 22;
  frame.load();
  expect(frame.reported).toBe(22);
});

test('a frame grows with each picture that loads', () => {
  const frame = new Frame(() => 50);
  for (let height = 100; height < 1000; height += 100) {
    frame.content = () => height;
    expect(frame.draw(false)).toBe(height);
  }
});

test('a frame holds all pictures, even if each of them loads while it grows', () => {
  const frame = new Frame(height => (height < 150 ? height + 50 : 600));
  frame.draw(false);
  frame.load();
  expect(frame.draw(false)).toBe(600);
});
