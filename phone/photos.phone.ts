import { expect, journey, open_route, sign_in } from './harness.ts';
import { paths } from './native/screen.ts';

journey(
  'Android keeps only the small picture of a photo in memory',
  async ({ phone, server }) => {
    server.world.db.get('specimen', 1)!.files = [1];
    await sign_in({ phone, server });
    await open_route(phone, 'Every kind of field', 'Samples');
    await phone.press(/^Open Specimen 1/);
    const picture = await phone.until(() => {
      const screen = phone.all('sample.png')[0]?.slice(0, 1) ?? [];
      return [...paths(screen)]
        .map(path => path.at(-1)!)
        .find(({ props }) => props.src && props.width === 32);
    }, 'picture of the photo');
    // Otherwise Android decodes the whole photo, as it doesn't come from a file on the phone.
    expect(picture.props.resizeMethod).toBe('resize');
  },
  ['android'],
);
