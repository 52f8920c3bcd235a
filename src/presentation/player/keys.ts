/**
 * Says what a key does in a show, by the `key` of its keyboard event: one table leads to steps and
 * screens, the other to the tools for pointing and drawing.
 */
export type ShowAction = 'next' | 'previous' | 'first' | 'last' | 'end' | 'overview' | 'black' | 'white'

const KEYS: Readonly<Record<ShowAction, readonly string[]>> = {
  next: ['ArrowDown', 'ArrowRight', 'Enter', 'n', 'N', 'PageDown', ' '],
  previous: ['ArrowLeft', 'ArrowUp', 'Backspace', 'p', 'P', 'PageUp'],
  first: ['Home'],
  last: ['End'],
  end: ['Escape'],
  overview: ['g', 'G'],
  black: ['b', 'B', '.'],
  white: ['w', 'W', ','],
}

/**
 * Turned round, so that a key finds its action; a key listed twice would go to the later one.
 */
const ACTIONS = new Map(
  Object.entries(KEYS).flatMap(([action, keys]) => keys.map((key) => [key, action as ShowAction] as const)),
)

export const slideShowKeyAction = (key: string): ShowAction | undefined => ACTIONS.get(key)

export type ShowTool = 'pointer' | 'pen' | 'highlighter' | 'laser'

const TOOLS: Readonly<Record<string, ShowTool>> = { a: 'pointer', i: 'highlighter', l: 'laser', p: 'pen' }

/** The tool that Ctrl with a letter takes. */
export const slideShowKeyTool = (key: string): ShowTool | undefined => TOOLS[key.toLowerCase()]
