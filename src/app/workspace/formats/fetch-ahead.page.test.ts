/*
 * Checks in which order editors are fetched ahead, what holds that back, and that a failure
 * doesn't spoil a later opening. The loaders are fakes that note each request in a shared list
 * before they answer, so failed requests are counted too.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import type { DraftRecord } from '../../host/draft-record'
import { fetchEditorsAhead } from './fetch-ahead'
import { loadFormatContributions } from './format-loaders'
import type { DocumentTab } from '../document-tab'
import { usePageEvents } from '../use-page-events'
import { createWorkspace } from '../workspace'

// Without this, the faked connection that saves data would also stop the fetching in the next
// test.
afterEach(() => vi.restoreAllMocks())

function setUp(...recent: readonly string[]) {
  const asked: string[] = []
  const loader = (name: string) => async () => {
    asked.push(name)
    // The network fails the first time.
    if (asked.filter((one) => one === name).length === 1) throw new TypeError('Failed to fetch')
    return []
  }
  const workspace = createWorkspace({
    loaders: { docx: loader('docx'), xlsx: loader('xlsx'), text: loader('text'), epub: loader('epub') },
  })
  // The position serves as the time of saving, so the last argument is the latest record.
  workspace.state.records = recent.map((format, savedAt) => ({ format, savedAt }) as DraftRecord)
  return { workspace, asked }
}

test('the latest kinds come first, then the usual ones, and opening tries again what failed', async () => {
  const { workspace, asked } = setUp('epub', 'text', 'epub', 'text')
  await fetchEditorsAhead(workspace)
  // Text was saved at 3 and epub at 2, so text leads; their older records add nothing. Of the
  // usual kinds only docx and xlsx have loaders here, and the others are skipped.
  expect(asked).toEqual(['text', 'epub', 'docx', 'xlsx'])
  expect(workspace.state.message).toBeUndefined()
  await loadFormatContributions(workspace, 'text')
  // Fetching ahead calls the loader directly and leaves no promise in workspace.loading, so
  // opening asks a second time, which succeeds.
  expect(asked).toEqual(['text', 'epub', 'docx', 'xlsx', 'text'])
})

test('nothing is fetched ahead while a document is being opened, or where data is saved', async () => {
  const { workspace, asked } = setUp('text')
  workspace.state.opening = true
  await fetchEditorsAhead(workspace)
  // Put back so that only the wish to save data can stop the second call.
  workspace.state.opening = false
  vi.spyOn(navigator as { connection?: unknown }, 'connection', 'get').mockReturnValue({ saveData: true })
  await fetchEditorsAhead(workspace)
  expect(asked).toEqual([])
})

test('editors and what an open one lacks are fetched when the connection is back', async () => {
  const { workspace, asked } = setUp()
  const page = mount({
    setup() {
      usePageEvents(
        workspace,
        () => false,
        () => {},
      )
      return () => null
    },
  })
  dispatchEvent(new Event('online'))
  await expect.poll(() => asked).toEqual(['docx', 'xlsx'])
  workspace.state.tabs = [{ id: 'report', format: 'docx' } as DocumentTab]
  workspace.state.activeId = 'report'
  // It begins when the page has nothing else to do; here it needn't go through all parts of all editors.
  const idle = vi.spyOn(window, 'requestIdleCallback').mockReturnValue(0)
  dispatchEvent(new Event('online'))
  // The spy never runs its callback, so whatever waits for idle time goes no further.
  await expect.poll(() => idle).toHaveBeenCalled()
  page.unmount()
})
