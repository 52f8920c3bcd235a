import { expect, test } from 'vitest'
import { createPptxArtifactPlugin } from './format'

test('a session goes on from what was kept of an earlier one', async () => {
  const plugin = createPptxArtifactPlugin()
  const first = await plugin.create!({ format: 'pptx', artifactId: 'talk' } as never, undefined as never)
  const command = { type: 'addTextBox', slideId: '256', text: 'Ships' }
  await first.execute!({ commands: [command], baseRevision: 0 } as never)
  const sessionState = JSON.parse(JSON.stringify((first as never as { serializeState(): object }).serializeState()))
  await first.close()

  const next = await plugin.open({ format: 'pptx', artifactId: 'talk', sessionState } as never, undefined as never)
  const { result } = await next.execute!({ commands: [{ type: 'findText', query: 'ships' }] } as never)
  expect(result).toMatchObject({ values: [{ total: 1 }] })
  expect(next.getState()).toMatchObject({ dirty: true })
  await next.close()
})
