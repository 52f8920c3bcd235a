import './theme.css'
import { layerAbove } from './overlay/top-layer'

/** Screen readers hear only what changes in an element that they know already. Milliseconds. */
const KNOWN = 100
/** Nobody shall come upon old sentences at the end of the page. Milliseconds. */
const SAID = 5000

let region: HTMLElement | undefined
let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Lets screen readers say what others see, such as what is selected now, or how much was found. What has the focus is
 * read out by itself. Of several sentences at once only the last one is said.
 */
export function announce(text: string): void {
  clearTimeout(timer)
  region ??= document.createElement('div')
  region.className = 'qrn-kit-ui-visually-hidden'
  region.setAttribute('aria-live', 'polite')
  region.textContent = ''
  const layer = layerAbove(document.activeElement ?? document.body)
  if (region.parentElement !== layer) layer.append(region)
  timer = setTimeout(() => {
    region!.textContent = text
    timer = setTimeout(() => region!.remove(), SAID)
  }, KNOWN)
}
