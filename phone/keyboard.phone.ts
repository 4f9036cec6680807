// While the keyboard is open, and with a screen reader.
import { expect, type Journey, journey, open_route, sign_in } from './harness.ts';

async function open_specimen(given: Journey) {
  const { phone } = given;
  await sign_in(given);
  await open_route(phone, 'Every kind of field', 'Samples');
  await phone.press(/^Open Specimen 1/);
  await phone.see('Whole number');
}

journey('"Save" hears the first press while the keyboard is open', async given => {
  const { phone, server } = given;
  await open_specimen(given);
  await phone.type('Whole number', '-12');
  // Makes sure that the keyboard really is open, or the single press on "Save" would prove
  // nothing. A press that merely closed the keyboard would leave "Saved" out.
  expect(phone.is_keyboard_open).toBe(true);
  await phone.press('Save');
  await phone.see('Saved');
  expect(server.world.db.get('specimen', 1)!.whole).toBe(-12);
});

journey('a number in which the cursor stands shows what a button has changed', async given => {
  const { phone, server } = given;
  await open_specimen(given);
  await phone.type('Whole number', '30');
  await phone.press('Add one');
  // 31 shows that the typed 30 reached the server before the button added one. The field must then
  // take over the new value although the cursor is still in it.
  await phone.until(() => server.world.db.get('specimen', 1)!.whole === 31, 'changed number on the server');
  expect(phone.is_keyboard_open).toBe(true);
  await expect.poll(() => phone.text('Whole number')).toBe('31');
});

journey('a name is saved without the blank that the keyboard adds, and a password with it', async given => {
  const { phone, server } = given;
  const specimen = () => server.world.db.get('specimen', 1)!;
  await open_specimen(given);
  await phone.type('Text line', 'First ');
  expect(phone.text('Text line')).toBe('First ');
  // This touch leaves the cursor in the field, and the next word follows the blank.
  await phone.press('Yes or no');
  expect(phone.text('Text line')).toBe('First ');
  await phone.type('Text area', 'Long ');
  // Moving the cursor to another field is what removes the blank. Until then it has to stay, or
  // the next word would stick to "First".
  expect(phone.text('Text line')).toBe('First');
  await phone.press('Yes or no');
  await phone.type('Hidden text', 'secret ');
  await phone.press('Save');
  await phone.see('Saved');
  expect(specimen()).toMatchObject({ name: 'First', memo: 'Long ', secret: 'secret ' });
  await phone.type('Text line', ' ');
  await phone.press('Save');
  // Waits for the phone to come to rest instead of for "Saved", as a name of one blank must not
  // replace the stored one.
  await phone.settle();
  expect(specimen().name).toBe('First');
});

journey('a screen reader saves the typed number, and says so once', async given => {
  const { phone, server } = given;
  await open_specimen(given);
  await phone.type('Whole number', '12');
  await phone.press_by_screen_reader('Save');
  await phone.see('Saved');
  expect(server.world.db.get('specimen', 1)!.whole).toBe(12);
  // Android says what is in a live region, and iOS what it is told.
  expect(phone.announced).toEqual(phone.system === 'ios' ? ['Saved'] : []);
});

journey(
  'an iPhone’s keyboard has a minus for every number',
  async given => {
    const { phone } = given;
    await open_specimen(given);
    for (const name of ['Whole number', 'Decimal number'])
      expect((await phone.see(name)).at(-1)!.props.keyboardType).toBe('numbers-and-punctuation');
  },
  ['ios'],
);

journey('a question closes the keyboard, which would cover it', async given => {
  const { phone, server } = given;
  await open_specimen(given);
  await phone.type('Whole number', '12');
  // Leaving the record with an unsaved 12 raises the question. The "Save" pressed next is its
  // answer, and the keyboard must not come back after it.
  await phone.press('Next record');
  await phone.see(/unsaved changes/);
  await expect.poll(() => phone.is_keyboard_open).toBe(false);
  await phone.press('Save');
  await expect.poll(() => server.world.db.get('specimen', 1)!.whole).toBe(12);
  expect(phone.is_keyboard_open).toBe(false);
});

journey(
  'only the dashboard scrolls the field of a form above the keyboard',
  async given => {
    const { phone } = given;
    await sign_in(given);
    await open_route(phone, 'Work overview', 'Work');
    // `see` also returns the views around the field, so this keeps the scrolling ones that make
    // room for the keyboard. With two of them, one inside the other, the field would be moved
    // twice.
    const scrolling = (await phone.see('Title')).filter(
      ({ props }) => props.automaticallyAdjustKeyboardInsets,
    );
    expect(scrolling).toHaveLength(1);
  },
  ['ios'],
);
