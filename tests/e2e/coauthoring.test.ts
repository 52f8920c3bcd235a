/*
 * Lets two browser pages edit one document through a co-authoring service that lives in the test
 * process. For each page, share opens the file and builds an adapter there whose methods call back
 * into this process; messages of the service travel the other way. The tests then act as Ann and
 * Bob and wait until the work of one shows up in the other's page. Both pages must start from the
 * same bytes, as both join at revision 0. If PICTURES names a folder, most tests leave a
 * screenshot in it.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import type { AgentLink } from '@/core/artifacts'
import type { CollaborationAdapter, ServiceMessage } from '@/core/collaboration'
import { createVsdx } from '@/diagram/session'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { sessionOf } from '@/spreadsheet/session/session.fixture'
import { TestService } from '../../src/core/collaboration/service.fixture'
import { test } from './open-page'

/**
 * The first two members are expected on the page already; share adds askService before it joins,
 * and hearService when the page subscribes.
 */
interface PageWindow {
  readonly vornhallAgent: AgentLink
  readonly vornhallCoauthoring: { join(id: string, adapter: CollaborationAdapter, options: object): Promise<unknown> }
  /** Carries calls of the page to the service in this process. */
  readonly askService: (path: string, ...values: unknown[]) => Promise<never>
  hearService: (message: ServiceMessage) => void
}

/** Opens a file in a page and shares it, as a host with a co-authoring service does. */
async function share(page: Page, service: TestService, name: string, file: { name: string; buffer: Buffer }) {
  const adapter = service.join(name, { baseRevision: 0 })
  // Only plain data can be passed into a page, so these facts are copied over while the adapter's
  // functions are rebuilt there.
  const { participantId, baseRevision, capabilities, idSegments } = adapter
  await page.exposeFunction('askService', (path: string, ...values: never[]) => {
    if (path === 'subscribe') {
      // A listener of the page cannot be handed to this process, so a local one forwards each
      // message. The void keeps the result of subscribe from being sent to the page, and the catch
      // covers messages that arrive when the page is already closed.
      return void adapter.subscribe(
        (message) =>
          void page
            .evaluate((heard) => (window as unknown as PageWindow).hearService(heard), message as never)
            .catch(() => undefined),
      )
    }
    // Not a method of the adapter: the selection goes straight to the service, which shows it to
    // the others as presence.
    if (path === 'select') return service.present(name, { selection: values[0] })
    // Walks the path member by member: leases.acquire leads from the adapter to leases and then to
    // acquire. The function found is called without its holder, so the adapter's methods must not
    // depend on this.
    const call = path.split('.').reduce((holder, member) => (holder as never)[member], adapter as unknown)
    return (call as (...given: never[]) => unknown)(...values)
  })
  await page
    .locator('input[type=file][multiple][hidden]')
    .last()
    .setInputFiles({ mimeType: '', ...file })
  const documents = () => page.evaluate(() => (window as unknown as PageWindow).vornhallAgent.listDocuments().length)
  // Waits for exactly one document, so share needs a page with nothing else open. The join below
  // takes the first in the list.
  await expect.poll(documents).toBe(1)
  await page.evaluate(
    async (facts: Pick<CollaborationAdapter, 'participantId'>) => {
      const { vornhallAgent, vornhallCoauthoring, askService } = window as unknown as PageWindow
      const { artifactId } = vornhallAgent.listDocuments()[0]!
      const shared: CollaborationAdapter = {
        ...facts,
        leases: {
          acquire: (request) => askService('leases.acquire', request),
          renew: (leaseId) => askService('leases.renew', leaseId),
          release: (leaseId) => askService('leases.release', leaseId),
          held: () => askService('leases.held'),
        },
        submit: (submission) => askService('submit', submission),
        subscribe(listener) {
          // The listener must be in place before the service is told to subscribe, since a message
          // may follow at once.
          Object.assign(window, { hearService: listener })
          void askService('subscribe')
          return () => {}
        },
        requestIdSegment: (space) => askService('requestIdSegment', space),
        close: (reason) => askService('close', reason),
      }
      // The short idle time lets leases go soon after the last change; the diagram test waits for
      // their number to fall to 0.
      const onSelection = (place: unknown) => void askService('select', place)
      await vornhallCoauthoring.join(artifactId, shared, { onSelection, leaseIdleMs: 100 })
    },
    { participantId, baseRevision, capabilities, idSegments } as Pick<CollaborationAdapter, 'participantId'>,
  )
}

const wide = { viewport: { width: 1280, height: 800 }, locale: 'en' }

test('two pages write in one Word document', async ({ openPage }) => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:5'] })
  const file = { name: 'harbour.docx', buffer: Buffer.from(openDocument(body('The harbour', 'The ships')).save()) }
  const [ann, bob] = await Promise.all([openPage(wide), openPage(wide)])
  await Promise.all([share(ann, service, 'Ann', file), share(bob, service, 'Bob', file)])
  await ann.getByText('The harbour').first().click()
  await ann.keyboard.press('End')
  await ann.keyboard.type(' town, where people have been living for many years')
  await bob.getByText('The ships').first().click()
  await bob.keyboard.press('End')
  await bob.keyboard.type(' sail')
  await ann.getByText('The ships sail').first().waitFor()
  await bob.getByText('for many years').first().waitFor()
  await bob.getByText('1 other is here').waitFor()

  // What is written without a connection arrives later, from both sides, even where both wrote in one paragraph.
  service.disconnect('Ann')
  // Ann cannot give back a lease while she is cut off, and Bob is about to write in the paragraph
  // she was working on.
  service.expireLeases()
  await ann.keyboard.type(', and ships for longer.')
  await bob.keyboard.type(' far')
  await bob.getByText('The ships sail far').first().waitFor()
  await bob.getByText('The harbour').first().click()
  await bob.keyboard.press('Home')
  await bob.keyboard.type('See ')
  service.reconnect('Ann')
  // First the paragraph that only Bob changed, then the one both changed: his See at the start and
  // her ending must both be there, in both pages.
  await ann.getByText('The ships sail far').first().waitFor()
  const whole = 'See The harbour town, where people have been living for many years, and ships for longer.'
  for (const page of [ann, bob]) await page.getByText(whole).first().waitFor()
  if (process.env.PICTURES) await bob.screenshot({ path: `${process.env.PICTURES}/word.png` })
})

test('words are selected by mouse while somebody else writes before them', async ({ openPage }) => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:5'] })
  const file = {
    name: 'harbour.docx',
    buffer: Buffer.from(openDocument(body('The harbour town and its ships')).save()),
  }
  const [ann, bob] = await Promise.all([openPage(wide), openPage(wide)])
  await Promise.all([share(ann, service, 'Ann', file), share(bob, service, 'Bob', file)])
  await ann.getByText('The harbour').first().click()
  // Ann writes at the very start, so all her text lands before the words that Bob selects and
  // pushes them along.
  await ann.keyboard.press('Home')
  /** Where the text up to these letters ends on the page. */
  const endOf = (letters: string) =>
    bob.evaluate((letters) => {
      const pages = document.querySelector('[role="textbox"][aria-multiline]')!
      const texts = document.createTreeWalker(pages, NodeFilter.SHOW_TEXT)
      // The loop has no body: it stops at the first text node with these letters, and currentNode
      // stays on it.
      while (!texts.nextNode()?.nodeValue?.includes(letters));
      const range = document.createRange()
      range.setStart(texts.currentNode, 0)
      // The range runs from the start of the node to the end of the letters, so its right edge is
      // the point to aim at. In a node that reads The harbour, harb starts at 4 and the range ends
      // at 8.
      range.setEnd(texts.currentNode, texts.currentNode.nodeValue!.indexOf(letters) + letters.length)
      const { right, top, height } = range.getBoundingClientRect()
      return [right, top + height / 2] as const
    }, letters)
  const write = async (text: string) => {
    await ann.keyboard.type(text)
    // Waits until the new words stand directly before The harbour in Bob's page, so that the next
    // position is measured after the text has moved.
    await bob.getByText(`${text}The harbour`).first().waitFor()
  }
  await bob.mouse.move(...(await endOf('The ')))
  await bob.mouse.down()
  await write('See ')
  await bob.mouse.move(...(await endOf('harb')))
  await write('all of ')
  // Each position is measured afresh, because the words have moved since the last one.
  await bob.mouse.move(...(await endOf('town')))
  // After this text the mouse is released without another move, so the selection itself has to
  // travel with its words to end up as harbour town.
  await write('what ')
  await bob.mouse.up()
  await expect.poll(() => bob.evaluate(() => String(getSelection()))).toBe('harbour town')
})

test('two pages work in one presentation', async ({ openPage }) => {
  const deck = Deck.create()
  const [title] = deck.model.slides[0]!.elements
  // Gives the title some text before the file is saved, so both pages open with a word to click
  // on.
  deck.run({ type: 'rewriteSlideText', slideId: '256', elementId: title!.id, text: 'Harbour' })
  const service = new TestService({ format: 'pptx' })
  const file = { name: 'harbour.pptx', buffer: Buffer.from(deck.kernel.save()) }
  const [ann, bob] = await Promise.all([openPage(wide), openPage(wide)])
  await Promise.all([share(ann, service, 'Ann', file), share(bob, service, 'Bob', file)])
  // Looks only inside the slide, as the same word may also appear elsewhere on the page, such as
  // in a list of slides.
  await ann.getByRole('application').getByText('Harbour').click()
  await ann.keyboard.press('End')
  await ann.keyboard.type(' town')
  await bob.getByRole('application').getByText('Harbour town').waitFor()
  await bob.locator('.qrn-kit-pptx-presence__label', { hasText: 'Ann' }).waitFor()
  if (process.env.PICTURES) await bob.screenshot({ path: `${process.env.PICTURES}/presentation.png` })
})

test('two pages work in one workbook', async ({ openPage }) => {
  const service = new TestService({ format: 'xlsx' })
  // B2 starts out as 6. When Ann overwrites the 3 in B1 with 5, Bob sees 10 only if the formula is
  // calculated again in his page.
  const workbook = await sessionOf({ A1: 'Tea', B1: 3, A2: 'Rice', B2: '=B1*2' }).exportXlsx()
  const file = { name: 'prices.xlsx', buffer: Buffer.from(workbook) }
  const [ann, bob] = await Promise.all([openPage(wide), openPage(wide)])
  await Promise.all([share(ann, service, 'Ann', file), share(bob, service, 'Bob', file)])
  await ann.getByRole('gridcell', { name: '3', exact: true }).click()
  await ann.keyboard.type('5')
  await ann.keyboard.press('Enter')
  await bob.getByRole('gridcell', { name: '10', exact: true }).waitFor()
  await bob.locator('.qrn-kit-xlsx-presence', { hasText: 'Ann' }).waitFor()
  if (process.env.PICTURES) await bob.screenshot({ path: `${process.env.PICTURES}/workbook.png` })
})

test('two pages draw in one diagram', async ({ openPage }) => {
  const service = new TestService({ format: 'vsdx' })
  const file = { name: 'harbour.vsdx', buffer: Buffer.from(await createVsdx()) }
  const [ann, bob] = await Promise.all([openPage(wide), openPage(wide)])
  await Promise.all([share(ann, service, 'Ann', file), share(bob, service, 'Bob', file)])
  await ann.locator('.qrn-kit-ui-shape-stencil-item').first().click()
  await bob.locator('.qrn-kit-vsdx-presence-flag', { hasText: 'Ann' }).waitFor()
  // Nobody else draws on a page while somebody is at it.
  await expect.poll(() => service.leaseCount).toBe(0)
  // Bob picks a different shape once Ann's lease is gone; before that the page would still be
  // hers.
  await bob.locator('.qrn-kit-ui-shape-stencil-item').nth(3).click()
  await ann.locator('.qrn-kit-vsdx-presence-flag', { hasText: 'Bob' }).waitFor()
  await ann.locator('.qrn-kit-vsdx-viewer__viewport').focus()
  // The count of 2 takes in Ann's own shape and the one that came from Bob, so his has become a
  // real, selectable shape in her page.
  await ann.keyboard.press('Control+a')
  await ann.getByText('2 selected').waitFor()
  if (process.env.PICTURES) await ann.screenshot({ path: `${process.env.PICTURES}/diagram.png` })
})
