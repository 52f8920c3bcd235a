import type { Plugin } from 'vite'

const layer = /reka-ui\/dist\/DismissableLayer\/DismissableLayer\.js$/
const keyed = 'context.layersWithOutsidePointerEventsDisabled.has(layer)'
const listed = 'Array.from(context.layersWithOutsidePointerEventsDisabled).includes(layer)'

/**
 * Lets closed dialogs and menus go. The library asks a reactive set for each of their elements, and Vue keeps what a
 * computed value has asked for, even when its component is gone: with the element the whole editor behind it. Reading
 * the set as a list keeps nothing.
 */
export function releasedLayers(): Plugin {
  return {
    name: 'vornhall:released-layers',
    transform: {
      filter: { id: layer },
      handler(code) {
        if (!code.includes(keyed)) throw new Error('reka-ui reads its layers differently now: is this plugin needed?')
        return { code: code.replace(keyed, listed), map: null }
      },
    },
  }
}
