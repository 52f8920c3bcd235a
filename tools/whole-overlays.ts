import type { Plugin } from 'vite'

const overlays = /reka-ui\/dist\/(?:Popover\/Popover|Tooltip\/Tooltip)Content\.js$/
const late =
  /const (\w+) = defineAsyncComponent\(\{\s*loader: \(\) => import\("([^"]+)"\)\.then\(\(m\) => m\.default\),\s*suspensible: false\s*\}\);/g

/**
 * Makes popovers and tooltips come with all that they show. The library fetches their inner half when the first one
 * opens: without a connection none would, and what is typed at once would go elsewhere.
 */
export function wholeOverlays(): Plugin {
  return {
    name: 'vornhall:whole-overlays',
    transform: {
      filter: { id: overlays },
      handler(code) {
        const whole = code.replace(late, 'import $1 from "$2";')
        if (whole === code) throw new Error('reka-ui loads its overlays differently now: is this plugin needed?')
        return { code: whole, map: null }
      },
    },
  }
}
