// Draws the app's pictures from src/assets/mark.svg. Run it after a change of the mark.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { chromium } from 'playwright-core';
import { root } from './build.mjs';
import { ensure_chromium } from './chromium.mjs';

const folder = path.join(root, 'src', 'assets');
const mark = `data:image/svg+xml;base64,${readFileSync(path.join(folder, 'mark.svg')).toString('base64')}`;
const ground = 'linear-gradient(145deg, #2f7be8, #195fc7 55%, #0f3f8c)';

/** Android cuts the foreground of its icons to a circle of two thirds, so the mark is smaller there. */
const pictures = [
  { name: 'icon.png', size: 1024, background: ground, mark: 1 },
  { name: 'icon-foreground.png', size: 1024, background: 'transparent', mark: 0.8 },
  { name: 'splash.png', size: 512, background: 'transparent', mark: 1.3 },
  { name: 'favicon.png', size: 64, background: ground, mark: 1.25, radius: 14 },
  { name: 'mark.png', size: 192, background: ground, mark: 1.1, radius: 44 },
];

const browser = await chromium.launch({ executablePath: ensure_chromium(), args: ['--no-sandbox'] });
const page = await browser.newPage();
for (const picture of pictures) {
  const { name, size, background, radius = 0 } = picture;
  await page.setViewportSize({ width: size, height: size });
  await page.setContent(`<style>html,body{margin:0;background:transparent}
    div{width:100vw;height:100vh;border-radius:${radius}px;background:${background};display:grid;place-items:center;overflow:hidden}
    img{width:${picture.mark * 100}%;height:${picture.mark * 100}%}</style><div><img src="${mark}"></div>`);
  await page.locator('img').evaluate(image => image.decode());
  await page.screenshot({ path: path.join(folder, name), omitBackground: true });
}
await browser.close();
