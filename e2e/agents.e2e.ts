/*
 * Plays whole conversations between a user and the agents of the development server, with
 * questions, plans, stops, lost requests and a second device. The text of a prompt decides what
 * the agent does, so the prompts can't be reworded freely. Tests steer the agent through
 * `server.world.agents`: a small `pace` lets answers come while a test waits, a large one keeps
 * the agent busy, and `advance` moves it on at once. Faults make single requests fail. Since `say`
 * doesn't wait for an answer, each test waits for a text or button before it relies on one.
 */
import type { Page } from 'playwright-core';
import { users } from '../devserver/data/users.ts';
import { button, choose_file, expect, field, journey, sign_in } from './harness.ts';

/** Opens a new session with an agent. Nothing is sent yet. */
async function pick_agent(page: Page, name = 'Operations') {
  // The session is empty afterwards, so a test can still change the pace or add a fault before its
  // first prompt.
  await button(page, 'Agent sessions').first().click();
  await button(page, 'New session').click();
  await page.getByRole('dialog', { name: 'Start a session' }).getByRole('button', { name }).click();
}

/**
 * Returns after the click on "Send", not after the answer. It serves for prompts and for answers
 * to plain questions alike.
 */
async function say(page: Page, text: string) {
  await field(page, 'Message').fill(text);
  await button(page, 'Send').click();
}

journey('the user sends a file, answers the agent and approves its plan', async ({ page, server }) => {
  server.world.agents.pace = 100;
  await sign_in(page, server.url);
  await pick_agent(page);
  await choose_file(page, button(page, 'Add file'), 'late.csv', 'a,b');
  await say(page, 'Ask me about the stock');
  await page.getByText('Session attachments (1)').waitFor();
  await page.getByLabel('Sending…').waitFor({ state: 'detached' });

  // The connection is lost while the agent works. Afterwards the app has to catch up.
  await page.context().setOffline(true);
  // The agent gets as far as its question while the page is offline and can't hear of it. The
  // button "Southfield" only shows if the app asks for what it missed once it is online again.
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  await page.context().setOffline(false);
  await button(page, 'Southfield').click();
  await page.getByText('has 40 products in stock').waitFor();

  await say(page, 'Make a plan');
  await button(page, 'View plan').click();
  await page
    .getByRole('dialog', { name: 'Plan' })
    .getByText('Deliver what is late')
    .or(field(page, 'Name'))
    .waitFor();
  await button(page, 'Close').click();
  await button(page, 'Approve').click();
  await page.getByText('Done: the truck is booked').waitFor();
  // Without `exact`, any text that merely contains the word would match, too.
  await page.getByText('Approved', { exact: true }).waitFor();
});

journey('the user answers a plain question, and one with a single choice', async ({ page, server }) => {
  server.world.agents.pace = 50;
  await sign_in(page, server.url);
  await pick_agent(page);
  await say(page, 'Ask me plainly');
  await page.getByText('For which day?').waitFor();
  // A plain question has no buttons: the next message is its answer, and the agent repeats it in
  // its reply.
  await say(page, 'Friday');
  await page.getByText('Friday it is.').waitFor();
  await say(page, 'Let me choose');
  await button(page, 'By ship').click();
  await page.getByText('It travels by ship.').waitFor();

  // If no option fits, the user stops the agent and writes.
  await say(page, 'Let me choose again');
  // The agent still waits for a choice here. Stopping it frees the conversation for a new prompt.
  await button(page, 'Stop').click();
  await page.getByText('Stopped by the user').waitFor();
  await say(page, 'Ask me plainly');
  // The question from the start of the conversation is still on the page, so only a second one
  // proves that the agent asked again.
  await page.getByText('For which day?').nth(1).waitFor();
});

journey(
  'a question that came on another device shows when the user returns to the app',
  async ({ page, open, server }) => {
    server.world.agents.pace = 50;
    await sign_in(page, server.url);
    await pick_agent(page);
    await say(page, 'Ask me plainly');
    await page.getByText('For which day?').waitFor();
    await say(page, 'Friday');
    await page.getByText('Friday it is.').waitFor();

    // Signs in as the same user, so the session begun on the first page is in the list here, too.
    const tablet = await open();
    await sign_in(tablet, server.url);
    await button(tablet, 'Agent sessions').first().click();
    await tablet.getByText('Ask me plainly').first().click();
    await say(tablet, 'Let me choose');
    await button(tablet, 'By ship').waitFor();
    // The first page mustn't show the question yet. Otherwise the next step wouldn't prove that
    // returning to the app fetches it.
    expect(await button(page, 'By ship').count()).toBe(0);
    // The page was never really hidden, so the event that a browser sends on a return is sent by
    // hand.
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    await button(page, 'By ship').waitFor();
  },
);

journey('a half answered question keeps its answers', async ({ page, server }) => {
  server.world.agents.pace = 50;
  await sign_in(page, server.url);
  await pick_agent(page);
  await say(page, 'Ask for details');
  // The choice answers the first question and leads to the second, where the text field is.
  await button(page, 'This year').click();
  const answer = page.getByPlaceholder('Or type your answer…');
  await answer.fill('Half a thou');
  await button(page, 'Back').first().click();
  // The session is listed under its first prompt. The pattern leaves open what follows it in the
  // row.
  await page.getByRole('button', { name: /^Ask for details/ }).click();
  expect(await answer.inputValue()).toBe('Half a thou');
  await button(page, 'Next').click();
  // The locator is looked up again at each use, so the same constant now means the field of the
  // third question.
  await answer.fill('No');
  // The first attempt to submit is refused. The form has to stay at question 3 with its text, so
  // that a second press is enough.
  server.world.faults.add({ path: '*/run', status: 400, error: 'Not now', times: 1 });
  await button(page, 'Submit all').click();
  await expect.poll(() => answer.inputValue()).toBe('No');
  await page.getByText('Question 3 of 3').waitFor();
  await button(page, 'Submit all').click();
  await page.getByText('Thank you. I go by this:').waitFor();
  // The answer to the second question was typed before the user left, so this shows that it
  // survived both the way back and the refusal.
  await page.getByText('• Q2: Half a thou').waitFor();
});

journey('the user opens a changed record, stops an agent and archives it', async ({ page, server }) => {
  await sign_in(page, server.url);
  await pick_agent(page);
  server.world.agents.pace = 100;
  await say(page, 'Write a note');
  await page.getByText('I have written a note').waitFor();
  await button(page, 'Open record').click();
  await page.getByRole('combobox', { name: 'Customer', exact: true }).waitFor();

  // The app comes back to the same conversation.
  await button(page, 'Agent sessions').first().click();
  // Slow enough that the agent is still at work when "Stop" is pressed.
  server.world.agents.pace = 60_000;
  await say(page, 'Work long');
  await button(page, 'Stop').click();
  await page.getByText('Stopped by the user').waitFor();
  await button(page, 'Send').waitFor();

  await button(page, 'Archive').click();
  const question = page.getByRole('dialog', { name: "Archive this session? It can't be restored." });
  // The page has a button "Archive" as well, so the search is limited to the dialog.
  await question.getByRole('button', { name: 'Archive' }).click();
  await page.getByText('No sessions.').waitFor();
  const archived = page.getByRole('tab', { name: 'Archived' });
  expect((await archived.boundingBox())!.height).toBeGreaterThanOrEqual(44); // room for a finger
  await archived.click();
  await page.getByText('Write a note').waitFor();
});

journey('a prompt that could not be sent stays, and can be sent again', async ({ page, server }) => {
  server.world.agents.pace = 50;
  await sign_in(page, server.url);
  await pick_agent(page);
  await say(page, 'Hello');
  // The first answer has to be complete before the fault is added, so that the fault meets the
  // second prompt.
  await button(page, 'Send').waitFor();
  await page.getByText('Generating…').waitFor({ state: 'detached' });
  // Only one request is lost, so pressing the message again gets through.
  server.world.faults.add({ path: '/ai/sessions/*/run', drop: 'before', times: 1 });
  await say(page, 'Are you there?');
  await page.getByText('Not sent. Press to try again.').click();
  await page.getByText('Not sent. Press to try again.').waitFor({ state: 'detached' });
  // The new attempt has to take the place of the failed message, not add a copy of it.
  expect(await page.getByText('Are you there?', { exact: true }).count()).toBe(1);

  // A text that is too long can't be sent, but it isn't cut either.
  await field(page, 'Message').fill('long '.repeat(500));
  // 500 times 5 characters are 2500. The counter shows the full length, which proves that nothing
  // was cut.
  await page.getByText('2500/2000').waitFor();
  expect(await button(page, 'Send').isDisabled()).toBe(true);
});

journey('a link in a message opens a subtask, which leads to its coordinator', async ({ page, server }) => {
  const { agents } = server.world;
  const ana = users.find(({ email }) => email === 'ana@example.com')!;
  // Both sessions are put straight into the server, before the sign-in, so no agent has to run for
  // them.
  const main = agents.create(ana, { agent_id: 1, title: 'The whole order' });
  // The subtask refers to its coordinator by this id, and "Open coordinator" follows it.
  const origin_session_uuid = main.record.uuid;
  const subtask = agents.create(
    ana,
    { agent_id: 1, title: 'One part of it' },
    { background_task: { status: 'running', mode: 'await', origin_session_uuid } },
  );
  // The link has to become a real link, while the tag after it has to appear as text. Waiting for
  // "<img src=x" below would fail if the tag became an element.
  const content = `See [the part](/agent-sessions?open=${subtask.record.uuid}) <img src=x onerror=alert(1)>`;
  agents.post(main, { id: 'a1', role: 'assistant', content_type: 'md', content });

  await sign_in(page, server.url);
  await button(page, 'Agent sessions').first().click();
  await page.getByText('The whole order').click();
  await page.getByText('<img src=x').waitFor();
  await page.getByRole('link', { name: 'the part' }).click();
  await page.getByText('One part of it').waitFor();
  await page.getByText("Subtask — you can't message it").waitFor();
  // A subtask takes no messages, so it has no field for them. The coordinator has one again.
  expect(await field(page, 'Message').count()).toBe(0);
  await button(page, 'Open coordinator').click();
  await page.getByText('The whole order').waitFor();
  await field(page, 'Message').waitFor();
});

journey('an answer appears when the user left before the agent began', async ({ page, server }) => {
  const { agents } = server.world;
  agents.pace = 50;
  await sign_in(page, server.url);
  await pick_agent(page);
  await say(page, 'Hello');
  await page.getByText('Shall I go through them').waitFor();
  await button(page, 'Send').waitFor();
  // Holds the next run back in the queue, so the user leaves before the agent has begun.
  agents.queue = 1e6;
  await say(page, 'Once more');
  await button(page, 'Back').first().click();
  await page.getByRole('button', { name: /^Hello/ }).click();
  await page.getByText('Generating…').waitFor();
  await button(page, 'Stop').waitFor();
  agents.advance(Number.POSITIVE_INFINITY);
  // Both prompts get the same answer, so it has to be there twice.
  await expect.poll(() => page.getByText('Shall I go through them').count()).toBe(2);
  await button(page, 'Send').waitFor();

  agents.queue = 0;
  server.world.faults.add({ path: '*/run', drop: 'before', times: 1 });
  await say(page, 'Are you there?');
  await page.getByText('Not sent. Press to try again.').waitFor();
  await button(page, 'Back').first().click();
  // The name of the row has to end with the mark, so the list tells of the failure without opening
  // the session.
  await page.getByRole('button', { name: /^Hello.*Not sent$/ }).waitFor();
});

journey("a plan approved on one device isn't approved again on another", async ({ page, server, open }) => {
  const { agents } = server.world;
  // Keeps the plan from arriving before the text below is typed. `advance` delivers it later.
  agents.pace = 100_000;
  const other = await open();
  for (const device of [page, other]) await sign_in(device, server.url);
  await pick_agent(page);
  // The wait starts before the prompt is sent, as a quick response could otherwise be missed.
  const run = page.waitForResponse(/\/run$/);
  await say(page, 'Make a plan');
  await run;
  // A text that was begun before the plan arrived is no answer to the plan.
  await field(page, 'Message').fill('By the way');
  agents.pace = 50;
  agents.advance(Number.POSITIVE_INFINITY);
  await button(page, 'Approve').waitFor();
  // The box is offered since the field holds a text, but it has to be off: ticking it is up to the
  // user.
  expect(await page.getByRole('checkbox', { name: 'Reply to the plan' }).isChecked()).toBe(false);
  await button(other, 'Agent sessions').first().click();
  await other.getByRole('button', { name: /^Make a plan/ }).click();
  await button(other, 'Approve').waitFor();
  // The other device gets no events, so it still shows the old buttons.
  await other.route('**/events*', route => route.abort());
  await button(page, 'Approve').click();
  await page.getByText('Done: the truck is booked').waitFor();
  // Counts the runs of both devices, as both use the same server.
  const runs = () => server.world.requests.filter(({ path }) => path.endsWith('/run')).length;
  // Taken after the first approval is through. An equal number at the end means that the second
  // press started no run and only brought the page up to date.
  const before = runs();
  await button(other, 'Approve').click();
  await other.getByText('Done: the truck is booked').waitFor();
  expect(runs()).toBe(before);
});
