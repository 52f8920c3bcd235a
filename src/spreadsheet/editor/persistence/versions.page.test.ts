/*
 * Mounts the whole editor in a real browser and plays through a version conflict with an adapter
 * made up for the test. That adapter accepts a save only if it builds on version 2, so the
 * editor's first saves, which name no base, are refused. Two arrays record the bases of the saves
 * and the copies asked for, and the steps build on each other, so their order matters.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { DocumentVersion, VersionAdapter } from '@/core/recovery'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

let wrapper: ReturnType<typeof mount<typeof XlsxEditor>> | undefined
// Runs after a failed test too, so no editor is left in the page.
afterEach(() => wrapper?.unmount())

/**
 * The id becomes the last digit of the day, so it has to be a single digit, and a higher one is
 * newer.
 */
const versionOf = (id: string) => ({
  id,
  documentId: 'plan',
  format: 'xlsx',
  createdAt: `2026-01-0${id}T08:00:00Z`,
  label: `Draft ${id}`,
})

test('where saving a version meets a newer one, people open that beside their own, copy theirs or keep it', async () => {
  await page.viewport(1400, 900)
  const newer = new Blob([await sessionOf({ A1: 'theirs' }).exportXlsx()])
  const saved: (string | undefined)[] = []
  const versionAdapter: VersionAdapter = {
    list: async () => [versionOf('2'), versionOf('1')],
    load: async () => newer,
    save: async ({ baseVersionId }) => {
      saved.push(baseVersionId)
      // 409 is the HTTP status for a conflict; it goes with the error as a plain property.
      if (baseVersionId !== '2') throw Object.assign(new Error('There is another version'), { status: 409 })
      return versionOf('3')
    },
  }
  const copies: (string | undefined)[] = []
  const props = {
    source: sessionOf({ A1: 'mine' }),
    fileName: 'plan.xlsx',
    documentId: 'plan',
    versionAdapter,
    recoveryStore: false as const,
    // Records undefined where people copy their own workbook, and the version's id where they open
    // the newer one.
    onVersionOpenCopy: (version?: DocumentVersion) => copies.push(version?.id),
  }
  const editor = (wrapper = mount(XlsxEditor, { attachTo: document.body, props }))
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
  editor.vm.openVersionHistory()
  const save = page.getByRole('button', { name: 'Save version' })
  const conflict = page.getByRole('dialog', { name: 'There is a newer version' })

  await save.click()
  await conflict.getByRole('button', { name: 'Save mine as a copy' }).click()
  await expect.poll(() => copies).toEqual([undefined])
  const choose = async (name: string) => {
    await save.click()
    await conflict.getByRole('button', { name: 'More options' }).click()
    await page.getByRole('menuitem', { name }).click()
  }
  await choose('Open the newer version')
  await expect.poll(() => copies).toEqual([undefined, '2'])
  await choose('Keep my version')
  // Three attempts without a base were refused, one for each choice. Keeping one's own version
  // then saves once more on top of version 2, which is accepted.
  await expect.poll(() => saved).toEqual([undefined, undefined, undefined, '2'])
  await expect.element(conflict).not.toBeInTheDocument()
  // The newer version holds “theirs” in A1, so this shows that it never replaced the open
  // workbook.
  expect(editor.vm.getWorkbook()!.worksheets[0]!.cells.A1?.value).toBe('mine')
})
