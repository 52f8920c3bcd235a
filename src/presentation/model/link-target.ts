/** What may follow a click: pages, letters, calls, and slides by the paths of their parts. */
const SAFE = /^(?:https?:\/\/\S+|ftp:\/\/\S+|mailto:\S+|tel:\S+|ppt\/slides\/\S+\.xml)$/i

/** "example.com" means a page, "a@b.c" somebody. */
export function fullAddress(text: string): string {
  const typed = text.trim()
  if (!typed || /^[a-z][a-z\d+.-]*:/i.test(typed) || typed.startsWith('ppt/slides/')) return typed
  return /^[^\s/@]+@[^\s/@]+$/.test(typed) ? `mailto:${typed}` : `https://${typed}`
}

export const isLinkAddress = (address: string): boolean => SAFE.test(address)

/** Places in the show that a link can lead to, and what the file says for them. */
export const SHOW_JUMPS = {
  next: 'nextslide',
  previous: 'previousslide',
  first: 'firstslide',
  last: 'lastslide',
} as const

export type ShowJump = keyof typeof SHOW_JUMPS

export const jumpAction = (jump: ShowJump): string => `ppaction://hlinkshowjump?jump=${SHOW_JUMPS[jump]}`

export function jumpOf(action: string | undefined): ShowJump | undefined {
  const name = /jump=(\w+)/.exec(action ?? '')?.[1]
  return (Object.keys(SHOW_JUMPS) as ShowJump[]).find((jump) => SHOW_JUMPS[jump] === name)
}
