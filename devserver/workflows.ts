import { randomUUID } from 'node:crypto';
import { users } from './data/users.ts';
import type { Row } from './db/model.ts';
import type { Values } from './http.ts';
import { views } from './views/index.ts';
import type { World } from './world.ts';

/** A step that runs in the background. */
interface Wait {
  id: string;
  node: string;
  workflow: string;
  record: { model: string; id: number };
  /** When the step ends by itself. */
  due: number;
  settled: boolean;
  failed: boolean;
  message?: string;
  /** After the step has ended: token of the form that a user has to fill in. */
  token?: string;
  end(wait: Wait): void;
}

interface Step {
  token: string;
  sale: Row;
  asks: 'approval' | 'cancellation';
}

const approve = 1;
const approve_and_reserve = 2;
const refuse = 3;
const cancel = 4;

/**
 * The workflow of a sale. "Confirm" starts a credit check in the background. Within the customer's credit
 * limit, a form then asks a user for a reason. Above the limit, the check fails and the sale is a draft
 * again. "Approve and reserve stock" starts a long step. Requests end the steps that are due by then, so
 * tests can end all at once.
 */
export class Workflows {
  /** How long the credit check and the reservation of stock take, in milliseconds. */
  pace = { check: 4000, reserve: 30_000 };
  /** Whether a sale is locked while one of its steps runs. */
  locks = true;
  private readonly waits = new Map<string, Wait>();
  private readonly steps = new Map<string, Step>();

  constructor(private readonly world: World) {}

  private start(sale: Row, node: string, duration: number, end: Wait['end']): Values {
    const wait: Wait = {
      id: randomUUID(),
      node,
      workflow: 'Sales',
      record: { model: 'sale', id: sale.id },
      due: Date.now() + duration,
      settled: false,
      failed: false,
      end,
    };
    this.waits.set(wait.id, wait);
    return this.shown(wait);
  }

  private settle_due(now = Date.now()) {
    for (const wait of this.waits.values()) {
      if (wait.settled || wait.due > now) continue;
      wait.settled = true;
      wait.end(wait);
    }
  }
  /** Ends all background steps now. */
  settle() {
    this.settle_due(Number.POSITIVE_INFINITY);
  }

  private shown({ id, node, workflow, record, settled, failed, message, token }: Wait): Values {
    const next_action = token ? this.step(token) : undefined;
    return {
      id,
      node,
      workflow,
      record,
      state: settled ? 'settled' : 'running',
      ...(failed ? { failed, message } : {}),
      ...(this.locks ? {} : { lock: false }),
      ...(next_action ? { next_action } : {}),
    };
  }

  status(ids: unknown[]): Values[] {
    this.settle_due();
    return ids.flatMap(id => this.waits.get(String(id)) ?? []).map(wait => this.shown(wait));
  }

  /** The unfinished steps of records: those that run, and those that wait for a user's answer. */
  busy(model: unknown, ids: unknown[]): { [name: string]: Values[] } {
    this.settle_due();
    const result: { [name: string]: Values[] } = {};
    for (const wait of this.waits.values()) {
      const open = !wait.settled || (wait.token && this.steps.has(wait.token));
      if (!open || wait.record.model !== model || !ids.map(Number).includes(wait.record.id)) continue;
      (result[wait.record.id] ??= []).push({ ...this.shown(wait), state: 'running' });
    }
    return result;
  }

  /** Starts the credit check of a draft. */
  check(sale: Row): Values {
    sale.state = 'checking';
    return this.start(sale, 'Credit check', this.pace.check, wait => {
      if (sale.state !== 'checking') return;
      const total = Number(this.world.db.value('sale', sale, 'total'));
      const limit = Number(this.world.db.get('party', sale.party)?.credit_limit ?? 0);
      if (total > limit) {
        sale.state = 'draft';
        Object.assign(wait, { failed: true, message: `${total} is above the credit limit of ${limit}` });
        return;
      }
      sale.state = 'waiting';
      wait.token = this.ask(sale);
    });
  }

  private open_step(sale: Row, asks: Step['asks']): Step {
    const open = [...this.steps.values()].find(step => step.sale === sale && step.asks === asks);
    if (open) return open;
    const step = { token: randomUUID(), sale, asks };
    this.steps.set(step.token, step);
    return step;
  }
  /** Opens the form that asks for a reason before a sale is cancelled. */
  ask_why(sale: Row): Values | undefined {
    return this.step(this.open_step(sale, 'cancellation').token);
  }

  private ask(sale: Row): string {
    const known = this.steps.size;
    const { token } = this.open_step(sale, 'approval');
    if (this.steps.size === known) return token;
    // The user of a salesperson has the same id.
    const reader = users.find(user => user.id === sale.salesperson) ?? users[0]!;
    this.world.notify(reader.id, {
      title: `${sale.number} waits for your approval`,
      metadata: { route: 'Sale', record_id: sale.id, link: `/Sale?id==;${sale.id}&_hi=${token}` },
    });
    return token;
  }

  /** The form behind a token, or undefined if it has been answered. */
  step(token: string): Values | undefined {
    const step = this.steps.get(token);
    if (!step) return;
    const view = `sale.${step.asks}`;
    const form = {
      type: 'open_form_modal',
      view_id: [...views.values()].find(({ key }) => key === view)!.id,
      pending_token: token,
    };
    if (step.asks === 'cancellation')
      return {
        ...form,
        transitions: [{ transition_id: cancel, label: 'Cancel sale', variant: 'danger' }],
        defaults: { reason: null },
      };
    return {
      ...form,
      transitions: [
        { transition_id: approve, label: 'Approve', variant: 'primary' },
        { transition_id: approve_and_reserve, label: 'Approve and reserve stock', variant: 'secondary' },
        { transition_id: refuse, label: 'Refuse', variant: 'danger' },
      ],
      defaults: { valid_until: this.world.today, reason: null, comment: `About ${step.sale.number}` },
    };
  }
  step_of(sale: Row): Values | undefined {
    return this.step(this.ask(sale));
  }

  submit(token: string, transition: number, values: Values): Values | undefined {
    const step = this.steps.get(token);
    if (!step) return;
    this.steps.delete(token);
    const { sale } = step;
    sale.reason = values.reason ?? '';
    if (transition === cancel) {
      sale.state = 'cancelled';
      return {};
    }
    sale.state = transition === refuse ? 'draft' : 'confirmed';
    if (transition !== approve_and_reserve) return {};
    return { waiting: [this.start(sale, 'Reserve stock', this.pace.reserve, () => {})] };
  }

  /** Closes a form without an answer. The sale keeps waiting, and its "Approve..." button asks again. */
  cancel(token: string) {
    this.steps.delete(token);
  }
}
