/*
 * Drives the diagram editor in a real browser, mostly through roles, names and keys as a person
 * would. `edit` plays the owner of the diagram: it applies the operations that the dialog emits
 * and hands the result back as a prop, and the outline read from that data is what many tests
 * compare. Updates arrive later than the keystrokes, hence the polling. Two tests do without
 * `edit`: one supplies theme colours from a parent, the other calls `nodePicture` directly.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { computed, defineComponent, h, shallowRef } from 'vue'
import { provideThemeColors, themePalette } from '@/ui/ribbon'
import { applyDrawingmlSmartArtOperation, createDrawingmlSmartArt, drawingmlSmartArtOutline } from '..'
import { nodePicture } from './node-picture'
import UiSmartArtEditorDialog from './UiSmartArtEditorDialog.vue'

/**
 * Mounts the dialog on a new diagram and closes the loop between its operations and its `smartArt`
 * prop. Callers unmount the dialog themselves, since it is attached to the shared document body
 * and its text boxes would otherwise be found by the next test.
 */
function edit(
  layout: string,
  items: readonly { readonly id: string; readonly text: string; readonly parentId?: string }[],
) {
  const smartArt = shallowRef(createDrawingmlSmartArt('test', { layout, items }))
  const dialog = mount(UiSmartArtEditorDialog, {
    attachTo: document.body,
    props: {
      smartArt: smartArt.value,
      onOperation: (...operations) => {
        // Each operation builds on the result of the one before, so the order within one event
        // counts.
        for (const operation of operations) {
          smartArt.value = applyDrawingmlSmartArtOperation('test', smartArt.value, operation)
        }
        // Not awaited: the dialog shows the new diagram a little later, which is why tests poll or
        // wait for focus.
        void dialog.setProps({ smartArt: smartArt.value })
      },
    },
  })
  // One string for each shape, its level before its text: '1 Test' lies one level below the top,
  // and '0 ' is a top shape that is still empty.
  const outline = () => drawingmlSmartArtOutline(smartArt.value.data).map(({ text, level }) => `${level} ${text}`)
  return { dialog, outline }
}

test('a diagram is written as an outline, by keyboard alone', async () => {
  const items = ['Plan', 'Build', 'Ship'].map((text, index) => ({ id: `${index}`, text }))
  const { dialog, outline } = edit('default', items)

  await page.getByRole('textbox', { name: 'Text of shape 2' }).fill('Make')
  // Enter adds an empty shape behind the current one on the same level and moves the focus there,
  // so the next letters need no click.
  await userEvent.keyboard('{Enter}')
  await expect.poll(outline).toEqual(['0 Plan', '0 Make', '0 ', '0 Ship'])
  await expect.element(page.getByRole('textbox', { name: 'Text of shape 3' })).toHaveFocus()
  // Tab puts the shape below the one before it, together with the letters typed just now;
  // Shift+Tab brings it back up.
  await userEvent.keyboard('Test{Tab}')
  await expect.poll(outline).toEqual(['0 Plan', '0 Make', '1 Test', '0 Ship'])
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.poll(outline).toContain('0 Test')
  await userEvent.keyboard('{Alt>}{ArrowUp}{/Alt}')
  await expect.poll(outline).toEqual(['0 Plan', '0 Test', '0 Make', '0 Ship'])
  dialog.unmount()
})

test('letters go into the new shape, also behind one that has others below it, and replace sample texts', async () => {
  const { dialog, outline } = edit('orgChart1', [
    { id: 'a', text: 'Text' },
    { id: 'b', text: 'Text', parentId: 'a' },
  ])
  await expect.element(page.getByRole('textbox', { name: 'Text of shape 1' })).toHaveFocus()
  // Enter on Anna adds a shape of her own level, so Chen lands behind the child and not between
  // the two. Arrow up then leads to that child, where Ben replaces the sample text, and Enter
  // there adds Dora on level 1.
  await userEvent.keyboard('Anna{Enter}Chen{ArrowUp}Ben{Enter}Dora')
  await expect.poll(outline).toEqual(['0 Anna', '1 Ben', '1 Dora', '0 Chen'])
  dialog.unmount()
})

// Three lines are pasted over one sample shape and then over two. The samples are used up first
// and the rest are added, so both cases end with the same four shapes and 'Ship' still last.
test.each([[['Text', 'Ship']], [['Text', 'Text', 'Ship']]])(
  'each pasted line is a shape, without the mark it had in a list: %s',
  async (texts) => {
    const { dialog, outline } = edit(
      'default',
      texts.map((text, index) => ({ id: `${index}`, text })),
    )
    const clipboardData = new DataTransfer()
    // The blank line makes no shape, and the indented 'a. Test' comes in on the top level like the
    // others.
    clipboardData.setData('text/plain', '1. Plan\r\n\r\n2. Build\n    a. Test')
    await expect.element(page.getByRole('textbox', { name: 'Text of shape 1' })).toHaveFocus()
    // An event made by a script inserts no text by itself, so whatever changes in the outline
    // comes from the dialog's own handling of the paste.
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(paste)
    await expect.poll(outline).toEqual(['0 Plan', '0 Build', '0 Test', '0 Ship'])
    await expect.element(page.getByRole('textbox', { name: 'Text of shape 3' })).toHaveFocus()
    dialog.unmount()
  },
)

test('the bin takes away a shape and, clicked again, what stood below it, not the words before', async () => {
  const { dialog, outline } = edit('orgChart1', [
    { id: 'a', text: 'Drain' },
    { id: 'b', text: 'Fill' },
    { id: 'c', text: 'Slowly', parentId: 'b' },
    { id: 'd', text: 'Open' },
  ])
  await page.getByRole('textbox', { name: 'Text of shape 2' }).click()
  const bin = page.getByRole('button', { name: 'Delete' })
  await bin.click()
  // The child of the deleted shape moves up into its place and takes the focus, so the second
  // click removes 'Slowly' and leaves 'Drain' alone.
  await expect.poll(outline).toEqual(['0 Drain', '0 Slowly', '0 Open'])
  await expect.element(page.getByRole('textbox', { name: 'Text of shape 2' })).toHaveFocus()
  await bin.click()
  await expect.poll(outline).toEqual(['0 Drain', '0 Open'])
  dialog.unmount()
})

test('a shape that moves with what is below it keeps the keyboard, so that it can move on', async () => {
  const { dialog, outline } = edit('orgChart1', [
    { id: 'a', text: 'Fill' },
    { id: 'b', text: 'Slowly', parentId: 'a' },
    { id: 'c', text: 'Open' },
    { id: 'd', text: 'Wait', parentId: 'c' },
    { id: 'e', text: 'Drain' },
  ])
  await page.getByRole('textbox', { name: 'Text of shape 1' }).click()
  const down = page.getByRole('button', { name: 'Move down' })
  await down.click()
  // 'Fill' and its child have passed 'Open' and its child, which makes 'Fill' the third text box.
  // The second click has nothing but this focus to tell it which shape to move.
  await expect.element(page.getByRole('textbox', { name: 'Text of shape 3' })).toHaveFocus()
  await down.click()
  await expect.poll(outline).toEqual(['0 Open', '1 Wait', '0 Drain', '0 Fill', '1 Slowly'])
  dialog.unmount()
})

test('further lines of a point begin below its first letter, as on the slide', async () => {
  const { dialog } = edit('process3', [
    { id: 'a', text: 'Autumn' },
    { id: 'b', text: 'Sample books for all who come to the trade days', parentId: 'a' },
  ])
  // The left edges of the lines in the first bulleted text, rounded so that fractions of a pixel
  // don't count as a difference.
  const linesOf = () => {
    const words = [...document.querySelectorAll('foreignObject div')].find((one) => one.textContent!.startsWith('• '))!
    const range = document.createRange()
    range.selectNodeContents(words)
    return [...range.getClientRects()].map(({ left }) => Math.round(left))
  }
  // At least three lines are needed, as the second is compared with the first and the third with
  // the second.
  await expect.poll(() => linesOf().length).toBeGreaterThan(2)
  const [first, second, third] = linesOf()
  // The first line starts with the bullet itself, so lines that hang below the first letter lie
  // further right.
  expect(second).toBeGreaterThan(first!)
  expect(third).toBe(second)
  dialog.unmount()
})

test("colours are the document's own, and a step back takes them away", async () => {
  const steps: unknown[] = []
  const smartArt = createDrawingmlSmartArt('test', { layout: 'default', items: [{ id: 'a', text: 'Plan' }] })
  const Owner = defineComponent({
    // Theme colours are provided from a component's setup, so the dialog needs a parent here
    // instead of being mounted alone.
    setup() {
      provideThemeColors(computed(() => themePalette({ accent1: '4F8A3C' })))
      // Steps are only recorded and never applied; operations and history share one list so that
      // their order can be checked too.
      const listen = {
        onOperation: (step: unknown) => steps.push(step),
        onHistory: (step: unknown) => steps.push(step),
      }
      return () => h(UiSmartArtEditorDialog, { smartArt, ...listen })
    },
  })
  const owner = mount(Owner, { attachTo: document.body })
  const green = page.getByRole('button', { name: 'Coloured fill, accent 1' })
  // 4F8A3C in decimal is 79, 138, 60, so the preview is drawn with the provided accent.
  await expect.poll(() => green.element().innerHTML).toContain('rgb(79, 138, 60)')
  await green.click()
  await userEvent.keyboard('{Control>}z{/Control}')
  // The closing `false` is the step back; a redo would be `true`.
  expect(steps).toEqual([{ type: 'appearance.patch', appearance: { colorDefinitionId: 'accent1_2' } }, false])
  owner.unmount()
})

test('a photo for a shape of a diagram is cut to its proportions, and no longer squeezed into it', async () => {
  const canvas = new OffscreenCanvas(300, 400)
  canvas.getContext('2d')!.fillRect(0, 0, 300, 400)
  const photo = await canvas.convertToBlob({ type: 'image/jpeg' })
  const items = ['Ann', 'Bob'].map((text) => ({ id: text, text }))
  const smartArt = createDrawingmlSmartArt('test', { layout: 'pList1', items })
  const { id } = smartArt.data.nodes!.find(({ text }) => text === 'Bob')!
  const picture = await nodePicture(photo, smartArt, id!, { width: 600, height: 400 })
  const { width, height } = await createImageBitmap(picture)
  // The full width is kept and only the height is cut. The photo came in at 300 / 400 = 0.75; a
  // ratio above 1.3 at this width means a height of less than 231.
  expect(width).toBe(300)
  expect(width / height).toBeGreaterThan(1.3)
})
