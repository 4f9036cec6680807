import path from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { expect, journey } from './harness.ts';

/** The least that a host of its own in a browser mounts: the core, and nothing of the phone app. */
const host = `
  import { createElement, useContext } from 'react';
  import { createRoot } from 'react-dom/client';
  import { AppRoot, NotificationContext } from './index';
  import './notifications';

  function Probe() {
    window.notices = useContext(NotificationContext);
    return null;
  }
  createRoot(document.getElementById('root')).render(
    createElement(AppRoot, { connection_info: { api_path: '/app/v1' } }, createElement(Probe)),
  );`;

async function open_host(page: Page, url: string) {
  const { outputFiles } = await build({
    stdin: { contents: host, resolveDir: path.resolve('core'), loader: 'tsx' },
    bundle: true,
    write: false,
    format: 'iife',
    target: 'es2022',
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
    logLevel: 'error',
  });
  const body =
    '<!doctype html><div id="root"></div><div id="notifications"></div><script src="/host.js"></script>';
  await page.route('**/host', route => route.fulfill({ contentType: 'text/html', body }));
  await page.route('**/host.js', route =>
    route.fulfill({ contentType: 'text/javascript; charset=utf-8', body: outputFiles[0]!.text }),
  );
  await page.goto(`${url}/host`);
  await page.waitForFunction(() => 'notices' in window);
}

journey(
  'a browser host shows messages and questions without components of its own',
  async ({ page, server }) => {
    await open_host(page, server.url);
    await page.evaluate(() => {
      const { notices } = window as any;
      for (const message of ['One', 'Two', 'Two', 'Three', 'Four'])
        notices.addSnack({
          message,
          level: message === 'Four' ? 'error' : 'ok',
          persistant: message !== 'Three',
          timeout: 4000,
        });
    });
    const stack = page.getByRole('region', { name: 'Notifications' });
    await expect.poll(() => stack.getByRole('alert').textContent()).toBe('Four');
    await stack.getByText('×2').waitFor();
    expect(await stack.getByText('One').count()).toBe(0);

    // Held while somebody reads, gone soon after.
    await stack.hover();
    await page.waitForTimeout(4500);
    expect(await stack.getByText('Three').count()).toBe(1);
    await page.mouse.move(5, 5);
    await expect.poll(() => stack.getByText('Three').count(), { timeout: 8000 }).toBe(0);
    await stack.getByText('One').waitFor();
    await stack.getByRole('button', { name: 'Dismiss' }).first().click();
    await expect.poll(() => stack.getByRole('alert').count()).toBe(0);

    await page.evaluate(() => {
      const { notices } = window as any;
      const actions = [
        { name: 'Stay', color: 'off', callback: () => false },
        { name: 'OK', color: 'primary' },
      ];
      notices.addDialog({ message: 'First\nquestion', actions });
      notices.addDialog(
        { message: '<b>Second</b><script>parent.escaped = true</script>', html: true, actions },
        true,
      );
    });
    const dialogs = page.getByRole('dialog');
    await dialogs.last().frameLocator('iframe').getByText('Second').waitFor();
    await dialogs.last().getByRole('button', { name: 'Stay' }).click();
    expect(await dialogs.count()).toBe(2);
    await page.keyboard.press('Escape');
    await expect.poll(() => dialogs.count()).toBe(1);
    await dialogs.getByRole('button', { name: 'OK' }).click();
    await expect.poll(() => dialogs.count()).toBe(0);
    expect(await page.evaluate(() => 'escaped' in window)).toBe(false);
  },
);
