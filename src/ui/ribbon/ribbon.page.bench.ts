/*
 * Mounts a ribbon of ten groups with six commands each in a page and offers two benchmarks: one
 * opens and removes it, the other switches its tab. Both go through openRibbon, which mounts,
 * waits for Vue to render and then reads a height so that layout is done as well. Icons are loaded
 * before the functions are handed over, so neither function contains that wait.
 */
import { createApp, defineComponent, h, nextTick, ref } from 'vue'
import { loadIcons } from '@/ui/base'
import { UiDropdown, UiRibbonCommandButton } from '@/ui/menu'
import { UiIconButton } from '@/ui/controls'
import type { IconName } from '@/ui/base'
import type { Benchmarks } from '../../../tools/bench/benchmark'
import UiRibbonGroup from './UiRibbonGroup.vue'
import UiRibbonSurface from './UiRibbonSurface.vue'
import UiRibbonTabs from './UiRibbonTabs.vue'

/**
 * The last group reads icons[9 + 2], so fewer than twelve names would leave commands without an
 * icon.
 */
const icons: IconName[] = [
  'table',
  'image',
  'filter',
  'bold',
  'italic',
  'paste',
  'cut',
  'copy',
  'undo',
  'chart',
  'link-action',
  'comments',
]
const items = ['a', 'b', 'c'].map((id) => ({ id, label: id }))

/** Sixty commands in ten groups: large ones, small ones, menus and icon buttons. */
const commands = (tab: string) =>
  Array.from({ length: 10 }, (_, group) =>
    h(UiRibbonGroup, { key: `${tab}${group}`, label: `${tab} ${group}` }, () => [
      h(UiRibbonCommandButton, { size: 'lg', icon: icons[group], label: `${tab} large` }),
      h(UiDropdown, { presentation: 'ribbon', ribbonSize: 'lg', icon: icons[group + 1], label: `${tab} menu`, items }),
      h(UiRibbonCommandButton, { icon: icons[group + 2], label: `${tab} small` }),
      h(UiRibbonCommandButton, { icon: icons[group], label: `${tab} on`, active: true }),
      h(UiDropdown, { label: `${tab} list`, items }),
      h(UiIconButton, { icon: icons[group + 1], label: `${tab} icon` }),
    ]),
  )

const tabs = ['home', 'insert'].map((id) => ({ id, label: id }))

async function openRibbon() {
  const tab = ref('home')
  const place = document.body.appendChild(document.createElement('div'))
  const ribbon = defineComponent(
    () => () =>
      h(
        UiRibbonSurface,
        { activeTab: tab.value },
        {
          tabs: () => h(UiRibbonTabs, { items: tabs, modelValue: tab.value }),
          commands: () => commands(tab.value),
        },
      ),
  )
  const app = createApp(ribbon)
  app.mount(place)
  await nextTick()
  // Reading the rectangle makes the browser finish layout at once instead of leaving it for the
  // next frame.
  const layOut = () => place.getBoundingClientRect().height
  layOut()
  return {
    async change() {
      // The tab is part of every group's key, so a switch replaces all ten groups rather than
      // patching them.
      tab.value = tab.value === 'home' ? 'insert' : 'home'
      await nextTick()
      layOut()
    },
    close() {
      app.unmount()
      place.remove()
    },
  }
}

export const benchmarks: Benchmarks = {
  'open a ribbon of 60 commands (a frame: 50 ms at most)': async () => {
    await loadIcons()
    return async () => (await openRibbon()).close()
  },
  'change between tabs of 60 commands (a frame: 50 ms at most)': async () => {
    await loadIcons()
    const ribbon = await openRibbon()
    return () => ribbon.change()
  },
}
