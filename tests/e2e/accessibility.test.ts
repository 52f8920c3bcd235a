/*
 * Checks that the page can be used with a screen reader, with weak eyes and by keyboard alone. The
 * first tests bring the workspace into a state, wait for an element that shows it has been
 * reached, and expect axe to find nothing to complain about. The others press keys and poll where
 * the focus is, since it may move a moment after the key. Each test opens its own page in a fixed
 * locale, because most controls are found by their spoken names.
 */
import axe from 'axe-core'
import { expect } from 'vitest'
import type { Page } from 'playwright'
import { type OpenPage, phone, test } from './open-page'

const file = { name: 'a.txt', mimeType: 'text/plain', buffer: Buffer.from('Text') }

/** What a person with a screen reader or weak eyes would stumble over. */
async function faults(page: Page): Promise<string[]> {
  // Fading panels would count as pale.
  await page.waitForFunction(() => document.getAnimations().every((one) => one.playState !== 'running'))
  // Running the library's source as a script defines the global axe in the page, so this has to
  // come before the call that uses it.
  await page.evaluate(axe.source)
  // This function runs inside the page and cannot see the axe imported above. It takes the one on
  // window, and only the resulting strings come back.
  return page.evaluate(async () => {
    const { violations } = await (window as unknown as { axe: typeof import('axe-core') }).axe.run('#app', {
      rules: {
        // These two speak about web pages with articles.
        'page-has-heading-one': { enabled: false },
        region: { enabled: false },
        // A document's name on a button says which document, its accessible name what the button does.
        'label-content-name-mismatch': { enabled: false },
      },
    })
    // One entry for each element, not for each rule: a rule broken by three buttons gives three
    // strings. The markup is cut to 160 characters to keep a failed comparison readable.
    return violations.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html.slice(0, 160)}`))
  })
}

// Two pairs cover both colour schemes and both languages without running all four combinations.
test.for([
  ['light', 'en'],
  ['dark', 'zh-CN'],
] as const)('the desktop workspace can be used by everybody (%s, %s)', async ([colorScheme, locale], { openPage }) => {
  const page = await openPage({ plainText: true, colorScheme, locale })
  expect(await faults(page)).toEqual([])
  await page.locator('input[type=file]').setInputFiles([file, { ...file, name: 'b.txt' }])
  await page.getByRole('textbox', { name: 'b.txt' }).waitFor()
  await page.getByRole('tab').first().click()
  // From here on, names must hold in English and in Chinese, so the elements are found by file
  // name or by the letters AI.
  await page.getByRole('button', { name: /^b/ }).first().waitFor()
  await page.getByRole('button', { name: /AI/ }).click()
  await page.getByRole('complementary', { name: 'AI' }).waitFor()
  expect(await faults(page)).toEqual([])
})

test('the phone workspace can be used by everybody', async ({ openPage }) => {
  const page = await openPage({ ...phone, plainText: true, locale: 'en' })
  await page.locator('input[type=file]').setInputFiles(file)
  await page.getByRole('textbox', { name: 'a.txt' }).waitFor()
  expect(await faults(page)).toEqual([])
  await page.getByRole('button', { name: 'Back' }).click()
  expect(await faults(page)).toEqual([])
  await page.getByRole('button', { name: 'Settings' }).click()
  // Either control shows that the settings are there. With both present the locator would match
  // twice and waitFor would throw, hence first().
  await page
    .getByRole('combobox')
    .or(page.getByRole('button', { name: /Language/ }))
    .first()
    .waitFor()
  expect(await faults(page)).toEqual([])
})

/**
 * Returns only once the first slide is on the page, so callers can focus it or press keys right
 * away.
 */
async function newPresentation(openPage: OpenPage) {
  const page = await openPage({ locale: 'en', viewport: { width: 1400, height: 900 } })
  await page.getByRole('button', { name: 'New' }).first().click()
  await page.getByRole('menuitem', { name: 'Presentation' }).click()
  const slide = page.getByRole('application', { name: 'Slide 1' })
  await slide.waitFor()
  return { page, slide }
}

test('F6 leads out of a text, which takes the Tab key, and back to it', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await page.locator('input[type=file]').setInputFiles(file)
  const text = page.getByRole('textbox', { name: 'a.txt' })
  await text.click()
  await page.keyboard.press('F6')
  await expect.poll(() => text.evaluate((element) => element.contains(document.activeElement))).toBe(false)
  await page.keyboard.press('Shift+F6')
  // Typed keys go to whatever has the focus, so finding them in the text proves that Shift+F6 came
  // back to it.
  await page.keyboard.type('More ')
  await expect.poll(() => text.innerText()).toContain('More ')
})

test('F6 goes through ribbon, panels and document in the order of the page, and always back to the text', async ({
  openPage,
}) => {
  const { page, slide } = await newPresentation(openPage)
  const listed = page.getByRole('navigation', { name: 'Slides' }).getByRole('button', { name: 'Slide 1' })
  await listed.waitFor()
  await slide.focus()
  // Asks for the element itself, not for something inside it: a focused child of the slide would
  // not count.
  const has = (place: typeof slide) => place.evaluate((element) => element === document.activeElement)
  await page.keyboard.press('Shift+F6')
  await expect.poll(() => has(listed)).toBe(true)
  await page.keyboard.press('Shift+F6')
  await expect.poll(() => has(page.getByRole('tab', { name: 'Home', exact: true }))).toBe(true)
  // Two steps back led from the slide over the slide list to the ribbon tab, so two steps forward
  // must end on the slide again.
  for (let count = 0; count < 2; count++) await page.keyboard.press('F6')
  await expect.poll(() => has(slide)).toBe(true)
})

test.for([
  ['Document', 'Show comments', 'Comments'],
  ['Document', 'Show changes', 'Changes'],
  ['Presentation', 'Format', 'Format'],
] as const)(
  'in a %s "%s" takes a keyboard along into its panel, and Escape leads back',
  async ([kind, command, name], { openPage }) => {
    const page = await openPage({ locale: 'en', viewport: { width: 1400, height: 900 } })
    await page.getByRole('button', { name: 'New' }).first().click()
    await page.getByRole('menuitem', { name: kind }).click()
    // Matches the editing surface of either kind, an application for slides or a textbox for a
    // document, so one test body serves all rows.
    const home = page.locator('[data-workspace-region="stage"] :is([role="application"], [role="textbox"])').first()
    await home.focus()
    const panel = page.getByRole('tabpanel', { name, exact: true })
    const isIn = (place: typeof panel) => place.evaluate((element) => element.contains(document.activeElement))
    // Leaves the command search open with its text filled in. The caller then decides between
    // mouse and Enter, which is the difference under test.
    const choose = async () => {
      await page.keyboard.press('Control+Shift+P')
      await page.getByRole('combobox', { name: 'Find a command' }).fill(command)
    }
    await choose()
    await page.getByRole('option', { name: command }).first().click()
    await panel.waitFor()
    // Chosen by mouse, the command opens the panel but leaves the focus in the document.
    await expect.poll(() => isIn(home)).toBe(true)
    // The panel is open already; the same command chosen with Enter now has to move the focus into
    // it.
    await choose()
    await page.keyboard.press('Enter')
    await expect.poll(() => isIn(panel)).toBe(true)
    await page.keyboard.press('Escape')
    await expect.poll(() => isIn(home)).toBe(true)
  },
)

test('a text box that is asked for by keyboard comes to the slide at once, and one types into it', async ({
  openPage,
}) => {
  const { page, slide } = await newPresentation(openPage)
  await page.getByRole('tab', { name: 'Insert', exact: true }).press('Enter')
  await page.getByRole('button', { name: 'Text box' }).press('Enter')
  await page.getByRole('textbox', { name: /^Text of/ }).waitFor()
  // Nothing is clicked before typing, so the text arrives only if the new box took the focus by
  // itself.
  await page.keyboard.type('Typed')
  await page.keyboard.press('Escape')
  await expect.poll(() => slide.innerText()).toContain('Typed')
  await expect.poll(() => slide.evaluate((element) => element === document.activeElement)).toBe(true)
})
