// Clicks, drags and types at random in an open document, the same way for the same seed.

const KEYS = (
  'Control+z Control+z Control+y Control+a Control+c Control+x Control+v Control+b Control+f Control+k Control+End ' +
  'Delete Backspace Enter Tab Shift+Tab Escape Escape F2 Home End PageDown ArrowUp ArrowDown ArrowLeft ArrowRight ' +
  'Shift+ArrowDown Alt+ArrowUp'
).split(' ')
/** Letters that have no key arrive as those of phones and input methods do. */
const TEXTS = ['abc', '12', '=A1+1', 'Hello ', 'é漢', '- ', '# ', ' ']
const CONTROLS =
  'button,[role=button],[role=tab],[role^=menuitem],[role=option],[role=treeitem],[role=combobox],select,input:not([type=file])'
/** Controls that leave the document. */
const LEAVING = '^(Files|Close|New|Open|Print|Settings|About|Back)\\b'

/** Runs in the page before anything else: a browser without a window ends pages that print. */
export const withoutPrinting = () => (window.print = () => {})

/** Numbers from 0 to 1. */
export function randomNumbers(seed) {
  let state = seed * 2654435761
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
}

/** Runs in the page: the place of a visible control, mostly of the menu or dialog that is open. */
function chooseControl({ controls, leaving, chance, stay }) {
  const nameOf = (element) => (element.getAttribute('aria-label') || element.innerText || element.tagName).trim()
  const isUsable = (element) => {
    const { width, height, top, left, bottom, right } = element.getBoundingClientRect()
    const isInView = width > 3 && height > 3 && top >= 0 && left >= 0 && bottom <= innerHeight && right <= innerWidth
    return (
      isInView &&
      !element.disabled &&
      element.ariaDisabled !== 'true' &&
      !new RegExp(leaving, 'i').test(nameOf(element))
    )
  }
  const all = [...document.querySelectorAll(controls)].filter(isUsable)
  const inLayer = all.filter((element) => element.closest('[role=dialog],[role=menu],[role=listbox],dialog[open]'))
  const from = inLayer.length > 0 && stay ? inLayer : all
  const element = from[Math.floor(chance * from.length)]
  if (!element) return null
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x: x + width / 2, y: y + height / 2, name: nameOf(element).slice(0, 30) }
}

/**
 * Walks on until so many steps are done or `isOver` says so. `steps` takes what was done, in words; a page that doesn't
 * answer any more fails.
 *
 * @param {import('playwright').Page} page
 * @param {{ seed?: number; count?: number; steps?: string[]; isOver?: () => boolean }} options
 */
export async function walk(page, { seed = 1, count = 1000, steps = [], isOver = () => false }) {
  const random = randomNumbers(seed)
  const pick = (list) => list[Math.floor(random() * list.length)]
  const { width, height } = page.viewportSize()
  for (const end = steps.length + count; steps.length < end && !isOver();) {
    const kind = random()
    // Within the document, below the ribbon and beside the panels.
    const [x, y] = [width * (0.18 + 0.7 * random()), height * (0.26 + 0.6 * random())].map(Math.round)
    const [chance, other] = [random(), random()]
    if (kind < 0.42) {
      const stay = other < 0.85
      const control = await page.evaluate(chooseControl, { controls: CONTROLS, leaving: LEAVING, chance, stay })
      steps.push(`[${control?.name}]`)
      if (control) await page.mouse.click(control.x, control.y)
    } else if (kind < 0.6) {
      const how = chance < 0.15 ? 'double' : chance < 0.3 ? 'right' : ''
      steps.push(`${how}click ${x},${y}`)
      await page.mouse.click(x, y, { clickCount: how === 'double' ? 2 : 1, button: how === 'right' ? 'right' : 'left' })
    } else if (kind < 0.68) {
      steps.push(`drag ${x},${y}`)
      await page.mouse.move(x, y)
      await page.mouse.down()
      await page.mouse.move(x + chance * 200 - 100, y + other * 200 - 100, { steps: 3 })
      await page.mouse.up()
    } else if (kind < 0.8) {
      const text = pick(TEXTS)
      steps.push(`type "${text}"`)
      await page.keyboard.type(text)
    } else {
      steps.push(pick(KEYS))
      await page.keyboard.press(steps.at(-1))
    }
  }
}
