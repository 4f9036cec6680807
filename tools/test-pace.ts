import { Server } from 'node:http';

// With JITTER=30, each request reaches the test's server up to 30 ms late. SEED chooses the delays of each test file.
const jitter = Number(process.env.JITTER ?? 0);
let seed = Number(process.env.SEED ?? 1);
// Tests replace the global timers.
const { setTimeout } = globalThis;

if (jitter) {
  const emit = Server.prototype.emit as (event: string, ...values: unknown[]) => boolean;
  Server.prototype.emit = function (this: Server, event: string, ...values: unknown[]) {
    const go_on = () => emit.call(this, event, ...values);
    if (event !== 'request') return go_on();
    seed = (seed * 48271) % 2147483647;
    setTimeout(go_on, (seed / 2147483647) * jitter);
    return true;
  };
}
