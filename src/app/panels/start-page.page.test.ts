/*
 * Mounts the start page and changes its props to check when its list follows the entries and when
 * its welcome panel may appear. The props stand for the page being seen or hidden, and for the
 * recent files being read or known.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import type { RecentEntry } from '../workspace/kept/recent-entries'
import StartPage from './StartPage.vue'

/**
 * The name serves as the id too, so entries with different names count as different documents.
 */
const entry = (fileName: string): RecentEntry => ({
  id: fileName,
  fileName,
  format: 'text',
  formatLabel: 'TXT',
  favorite: false,
  savedAt: 0,
  isDraft: false,
  hasKeptWork: false,
})

test('the list shows what it is at whenever it is seen, and takes no time while it is not', async () => {
  const props = { entries: [entry('a.txt')], creatable: [], busy: false, saving: false, active: true }
  const page = mount(StartPage, { props })
  const shown = () => page.findAll('strong').map((name) => name.text())
  await page.setProps({ entries: [entry('b.txt')] })
  expect(shown()).toEqual(['b.txt'])
  await page.setProps({ active: false })
  await page.setProps({ entries: [entry('c.txt')] })
  // Hidden, the page still has the list from before; `c.txt` appears only once it is active again.
  expect(shown()).toEqual(['b.txt'])
  await page.setProps({ active: true })
  expect(shown()).toEqual(['c.txt'])
  await page.setProps({ entries: [entry('d.txt'), entry('e.txt')] })
  expect(shown()).toEqual(['d.txt', 'e.txt'])
  page.unmount()
})

test('nobody is welcomed as new while the recent files are read', async () => {
  const props = { entries: [], reading: true, creatable: [], busy: false, saving: false, active: true }
  const page = mount(StartPage, { props })
  const welcome = () => page.findComponent({ name: 'DesktopWelcomePanel' }).exists()
  await page.setProps({ reading: false })
  // The panel may take a while to appear, hence the polling; its removal below has to be done as
  // soon as the props are applied.
  await expect.poll(welcome).toBe(true)
  await page.setProps({ reading: true })
  expect(welcome()).toBe(false)
  page.unmount()
})
