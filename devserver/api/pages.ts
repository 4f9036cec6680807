/*
 * Draws two HTML pages on the server as text, with their styles inline. `page_of` picks the page
 * by view key and passes it the call, from which the page takes its records and user. The user's
 * name and the texts from records go through `escaped` before they enter the markup, and a value
 * added to a page needs the same.
 */
import { dot } from '../data/samples.ts';
import { terms } from '../data/terms.ts';
import { add_days } from '../db/domain.ts';
import type { Row } from '../db/model.ts';
import { type Call, escaped, structured } from '../http.ts';

/** A page with three pictures: one from the attachments, an inline one, and one whose file is missing. */
function welcome({ world, session, args }: Call) {
  // An id without a sale becomes an empty list, which `flatMap` removes. The count on the page
  // covers all drafts among the rest, the table just the first five.
  const sales = structured<unknown[]>(args.ids, []).flatMap(id => world.db.get('sale', id) ?? []);
  const drafts = sales.filter(sale => sale.state === 'draft');
  const rows = drafts
    .slice(0, 5)
    .map(sale => {
      const party = world.db.rec_name('party', world.db.get('party', sale.party));
      return `<tr><td>${escaped(sale.number)}</td><td>${escaped(party)}</td><td>${escaped(sale.date)}</td></tr>`;
    })
    .join('');
  return `<style>td{padding:6px 12px 6px 0;border-top:1px solid #e5e7eb}img{border-radius:8px}</style>
<img id="3" alt="The shop" width="1200">
<h2>Good morning, ${escaped(session.user.name)}</h2>
<p><b>${drafts.length}</b> sales are drafts. The latest of them:</p>
<table>${rows}</table>
<p><img src="${dot}" alt="A dot" width="16"> Open on Saturday until 14:00. <img id="999" alt="(no map)"></p>`;
}

/** A page that greets the user and counts today's tasks, late tasks and deliveries. */
function greeting({ world, session }: Call) {
  const { db } = world;
  // The English text is the key, so a changed label needs a change in `terms` too; a text without
  // a term stays in English.
  const say = (text: string) => (session.lang === 'es' ? (terms[text] ?? text) : text);
  const own = (model: string) => db.all(model).filter(row => row.company === session.company);
  // The end is left out: a start at midnight tomorrow no longer counts as today.
  const begins_today = ({ start }: Row) => start >= db.today && start < add_days(db.today, 1);
  // One task can count in both of the first two figures. A delivery counts on its first and last
  // day as well as between them.
  const figures = [
    ['Tasks today', '#1f6f78', own('task').filter(row => row.state !== 'done' && begins_today(row))],
    ['Late', '#b3261e', own('task').filter(row => row.state !== 'done' && row.due < db.today)],
    [
      'Deliveries',
      '#8a5a00',
      own('delivery').filter(row => row.first_day <= db.today && row.last_day >= db.today),
    ],
  ] as const;
  // Noon leaves room for the server's time zone: from midnight UTC, a server west of Greenwich
  // would print the day before.
  const date = new Date(`${db.today}T12:00Z`).toLocaleDateString(session.lang === 'es' ? 'es' : 'en-GB', {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
  });
  const name = escaped(session.user.name.split(' ')[0]);
  const cards = figures.map(
    ([label, color, rows]) => `<li style="color:${color}"><b>${rows.length}</b>${say(label)}</li>`,
  );
  return `<style>
h1{margin:0;font-size:22px}p{margin:2px 0 14px;color:#6b7280}
ul{display:flex;gap:8px;margin:0;padding:0;list-style:none}
li{flex:1;padding:8px 10px;border-radius:8px;background:#f3f6f6;font-size:13px;line-height:1.3}b{display:block;font-size:24px}
</style><h1>${say('Hello')}, ${name}</h1><p>${date}</p><ul>${cards.join('')}</ul>`;
}

/**
 * A new page needs an entry here under its view key.
 */
const pages = new Map([
  ['greeting', greeting],
  ['welcome', welcome],
]);

/** The HTML of a view that the server draws, or an empty text for any other view. */
export const page_of = (call: Call, view_key: string) => pages.get(view_key)?.(call) ?? '';
