/*
 * Adds a picture and then replaces it through the AI service, with a resolver that answers with an
 * SVG, and expects the stored drawing to hold PNG data both times.
 */
import { expect, test } from 'vitest'
import type { AiCommandInput } from '@/core/ai'
import { sessionOf } from '../session.fixture'
import { createSpreadsheetAi } from './service'

test('drawings from connected applications have pixels, which every program shows', async () => {
  const session = sessionOf({})
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"><rect width="40" height="20"/></svg>'
  const ai = createSpreadsheetAi(session, {
    isReadOnly: () => false,
    actor: { id: 'ann' },
    resourceOptions: { resolveResource: () => `data:image/svg+xml;base64,${btoa(svg)}` },
  })
  // The base revision is read anew for each command, since the update follows a write that changed
  // the workbook.
  const run = async (command: AiCommandInput) => {
    await ai.executeCommands([command], { baseRevision: session.getRevision() })
    return session.getSnapshot().workbook.worksheets[0]!.drawings[0]!
  }
  // The last dot asks for at least one character after the comma, so a PNG without content fails.
  const shown = { contentType: 'image/png', data: expect.stringMatching(/^data:image\/png;base64,./) }
  const added = await run({ type: 'drawing.image.add', sheet: 'Sheet1', path: 'a.svg' })
  expect(added).toMatchObject(shown)
  const patch = { path: 'a.svg', altText: 'Box' }
  expect(await run({ type: 'drawing.update', sheet: 'Sheet1', drawing: added.id, patch })).toMatchObject({
    ...shown,
    altText: 'Box',
  })
})
