import { expect } from 'vitest'
import type { AgentLink } from '@/core/artifacts'
import { sessionOf } from '@/spreadsheet/session/session.fixture'
import { test } from './open-page'

test('a connected application carries cells to another place and into another document', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  const files = page.locator('input[type=file][multiple][hidden]').last()
  const workbook = Buffer.from(await sessionOf({ A1: 'Tea', B1: 3, A2: 'Rice', B2: '=B1*2' }).exportXlsx())
  await files.setInputFiles({ name: 'prices.xlsx', mimeType: '', buffer: workbook })
  await page.getByRole('gridcell', { name: 'Tea', exact: true }).click()
  await page.keyboard.press('Shift+ArrowRight')
  await page.keyboard.press('Shift+ArrowDown')
  await files.setInputFiles({ name: 'notes.md', mimeType: '', buffer: Buffer.from('') })
  const openDocuments = () =>
    page.evaluate(() => (window as unknown as { vornhallAgent: AgentLink }).vornhallAgent.listDocuments().length)
  await expect.poll(openDocuments, { timeout: 90_000 }).toBe(2)

  const [, , cells, text] = await page.evaluate(async () => {
    const agent = (window as unknown as { vornhallAgent: AgentLink }).vornhallAgent
    const [prices, notes] = agent.listDocuments().map(({ artifactId }) => artifactId)
    const run = async (artifactId: string, command: { type: string }, baseRevision?: number) => {
      const answer = await agent.execute(artifactId, {
        operationId: crypto.randomUUID(),
        commands: [command],
        ...(baseRevision === undefined ? {} : { baseRevision }),
      })
      if (!answer.ok) throw new Error(JSON.stringify(answer.error))
      return (answer.value.result as { values: Record<string, unknown>[] }).values[0]!
    }
    const { handle } = await run(prices!, { type: 'content.transfer.capture', baseRevision: 0 } as never)
    return [
      await run(prices!, { type: 'content.transfer.insert', handle, anchor: 'D4' } as never, 0),
      await run(notes!, { type: 'content.transfer.insert', handle } as never, 0),
      await run(prices!, {
        type: 'range.get',
        sheet: 'sheet-1',
        range: 'D4:E5',
        fields: ['formula', 'value'],
      } as never),
      await run(notes!, { type: 'document.get' } as never),
    ]
  })
  expect(cells!.cells).toEqual([
    [{ value: 'Tea' }, { value: 3 }],
    [{ value: 'Rice' }, { formula: '=E4*2', value: 6 }],
  ])
  expect(text!.content).toBe('| Tea | 3 |\n| --- | --- |\n| Rice | 6 |')
})
