/*
 * Inserts plain text through the adapter at the untouched selection of a fresh session and expects
 * it after the front matter, with a blank line on either side.
 */
import { expect, test } from 'vitest'
import { MarkdownEditorSession } from './session/session'
import { createMarkdownTransferAdapter } from './transfer-adapter'

test('what comes from elsewhere stands behind the settings at the top', async () => {
  const session = new MarkdownEditorSession({ content: '---\ntitle: One\n---\n\nOld' })
  await session.ready()
  await createMarkdownTransferAdapter(session).insert({ plainText: 'New' }, {})
  expect(session.getDocument().content).toBe('---\ntitle: One\n---\n\nNew\n\nOld')
})
