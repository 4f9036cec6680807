import { randomUUID } from 'node:crypto';
import { Agents } from './agents/agents.ts';
import { type App, make_apps } from './apps.ts';
import { models } from './data/models.ts';
import { is_language, type Language, locales, nobody, type User, users } from './data/users.ts';
import { Db } from './db/db.ts';
import { Designs } from './designs.ts';
import { Faults } from './faults.ts';
import { structured, type Values } from './http.ts';
import { Packages } from './packages/packages.ts';
import { Rooms } from './rooms.ts';
import { Workflows } from './workflows.ts';

/** A signed-in user, with the role, language and company that apply to the current request. */
export interface Session {
  token: string;
  user: User;
  role: number;
  lang: Language;
  company: number;
}

export interface Notification {
  id: number;
  user: number;
  title: string;
  body?: string;
  created_at: number;
  is_read: boolean;
  reference?: string;
  metadata?: Values;
}

type Setting = Pick<Session, 'role' | 'lang' | 'company'> & { workspace: number | null };

/** The data and state of one server. Two servers in one process don't share it. */
export class World {
  readonly faults = new Faults();
  /** The latest requests, oldest first, for tests to count. */
  readonly requests: { method: string; path: string; query: string }[] = [];
  db!: Db;
  workflows!: Workflows;
  packages!: Packages;
  apps!: App[];
  designs!: Designs;
  agents!: Agents;
  rooms!: Rooms;
  notifications: Notification[] = [];
  /** Mails and calls that would have left the server. */
  outbox: { action: string; data: unknown }[] = [];
  /** Plays a server that changes new lines of sales, adds one for the delivery, and doesn't name them in its answer. */
  reworks_lines = false;
  private last_stamp = 0;
  private tokens = new Map<string, User>();
  private left_behind = new Set<string>();
  private settings = new Map<number, Setting>();

  /** By default, `today` is the local date, which a browser on this machine uses, too. */
  constructor(readonly today = new Date().toLocaleDateString('sv')) {
    this.fill();
  }

  /** Restores the data of the start and clears all faults. Users stay signed in. */
  refill() {
    this.faults.clear();
    this.requests.length = 0;
    this.settings.clear();
    this.fill();
  }

  /** Prepares the next test. Late requests of the last one get no response and meet no new data. */
  reset() {
    for (const token of this.tokens.keys()) this.left_behind.add(token);
    this.tokens.clear();
    this.refill();
  }

  /** Whether a request belongs to a session from before the last `reset`. */
  is_left_behind(authorization = ''): boolean {
    return this.left_behind.has(authorization.replace(/^Bearer /, ''));
  }

  private fill() {
    this.db = new Db(models, this.today);
    this.workflows = new Workflows(this);
    this.packages = new Packages(this.db);
    this.apps = make_apps(this.db.all('portal.role.template'));
    this.designs = new Designs(this);
    this.db.designs = this.designs;
    this.agents = new Agents(this);
    this.rooms = new Rooms(this);
    this.outbox = [];
    this.reworks_lines = false;
    const start = Date.now();
    this.notifications = users
      .filter(user => user.role !== 3)
      .flatMap(user => [
        {
          id: user.id * 100 + 1,
          user: user.id,
          title: 'Welcome',
          body: 'This is the development server.\\nNothing you do here lasts.',
          created_at: start - 86_400_000,
          is_read: true,
        },
        {
          id: user.id * 100 + 2,
          user: user.id,
          title: 'A sale waits for you',
          body: 'Sale S-0003 has been confirmed.',
          created_at: start - 600_000,
          is_read: false,
          metadata: { route: 'Sales', record_id: 3 },
        },
      ]);
  }

  /** The current time, but always later than the last stamp: polls ask for everything after a stamp. */
  stamp(): string {
    this.last_stamp = Math.max(Date.now(), this.last_stamp + 1);
    return new Date(this.last_stamp).toISOString();
  }

  notify(user: number, values: Pick<Notification, 'title'> & Partial<Notification>): Notification {
    const id = 1000 + this.notifications.length;
    const notification = { created_at: Date.now(), is_read: false, ...values, id, user };
    this.notifications.push(notification);
    return notification;
  }

  sign_in(user: User): string {
    const token = randomUUID();
    this.tokens.set(token, user);
    return token;
  }

  /** Ends all sessions of a user, or of all users. */
  sign_out(user_id?: number) {
    for (const [token, user] of this.tokens)
      if (user_id === undefined || user.id === user_id) this.tokens.delete(token);
  }

  setting(user: User): Setting {
    let setting = this.settings.get(user.id);
    if (!setting) {
      setting = { role: user.role, lang: user.lang, company: user.companies[0]!, workspace: null };
      this.settings.set(user.id, setting);
    }
    return setting;
  }

  /** The session of a request, or undefined if its token is unknown. */
  session_of(authorization: string | undefined, args: Values): Session | undefined {
    const token = authorization?.replace(/^Bearer /, '') ?? '';
    const user = this.tokens.get(token);
    return user && this.session_for(user, token, args);
  }

  session_for(user: User, token: string, args: Values): Session {
    const declared = structured<Values>(args._user_context, {});
    const setting = this.setting(user);
    const company = Number(declared.portal_company);
    return {
      token,
      user,
      role: setting.role,
      lang: is_language(declared.lang) ? declared.lang : setting.lang,
      company: user.companies.includes(company) ? company : setting.company,
    };
  }

  /** The session of a visitor without an account, who reads a shared view. */
  get guest(): Session {
    return { token: '', user: nobody, role: 0, lang: 'en', company: nobody.companies[0]! };
  }

  context(user: User): Values {
    const setting = this.setting(user);
    return {
      id: user.id,
      name: user.name,
      email: user.email,
      lang: setting.lang,
      role: setting.role,
      current_app: null,
      portal_company: setting.company,
      active_workspace: setting.workspace,
      active_groups: [],
      available_workspaces: [],
      single_role: false,
      locale: locales[setting.lang],
      view_editor: !!user.designer,
      chat_enabled: true,
      ai_enabled: true,
      allowed_file_types: [
        'image/jpeg',
        'image/jpg',
        'image/png',
        'image/gif',
        'image/svg+xml',
        'application/pdf',
        'text/plain',
        'text/csv',
      ],
      max_file_size: 10,
      max_file_size_mb: 10,
    };
  }
}
