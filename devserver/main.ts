/*
 * Starts the development server from environment settings and prints its address and the accounts
 * that can sign in. If the port is taken, it prints a hint and exits with code 1; any other error
 * is thrown on.
 */
import { users } from './data/users.ts';
import { start_server } from './server.ts';

const { PORT, HOST, DIST, BROWSER_DIST } = process.env;

try {
  const server = await start_server({
    port: Number(PORT ?? 5001),
    host: HOST,
    dist: DIST,
    browser_dist: BROWSER_DIST,
  });
  // The longest address sets the column width, so that the notes line up below each other.
  const width = Math.max(...users.map(user => user.email.length));
  console.log(`
The development server runs at ${server.url}${DIST ? ' and serves the app there' : ''}

Sign in with the password "demo" as
${users.map(user => `  ${user.email.padEnd(width)}  ${user.note}`).join('\n')}

Try first: ${DIST ? `open ${server.url}, enter that address as the server, ` : ''}sign in as ${users[0]!.email},
tick a task that is done, and sell something by "New sale". Data is as at the start again after a restart.
${server.browser_url ? `For a browser on a desk: ${server.browser_url} has notifications, agents and rooms, and ${server.browser_url}/Sales a list\n` : ''}`);
} catch (error) {
  const { code } = error as NodeJS.ErrnoException;
  if (code !== 'EADDRINUSE') throw error;
  console.error(`Port ${PORT ?? 5001} is taken: set PORT to another one.`);
  process.exit(1);
}
