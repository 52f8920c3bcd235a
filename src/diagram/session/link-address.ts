/** What somebody typed as an address: "example.com" means a page, "a@b.c" somebody. Undefined when no link can lead there. */
export function addressOf(typed: string): string | undefined {
  const text = typed.trim()
  const isHostWithPort = /^[a-z][a-z\d.-]*:\d{1,5}(?:[/?#]|$)/i.test(text) && !/^tel:/i.test(text)
  const isComplete = /^[a-z][a-z\d+.-]*:/i.test(text) && !isHostWithPort
  const start = isComplete ? '' : /^[^\s/@]+@[^\s/@]+$/.test(text) ? 'mailto:' : 'https://'
  const address = start + text
  return /^(?:https?:\/\/\S+|ftp:\/\/\S+|mailto:\S+|tel:\S+)$/i.test(address) ? address : undefined
}

/** Whether a press on a link may open that address. Files from elsewhere may hold any. */
export const isOpenable = (address: string | undefined): address is string =>
  /^(?:https?|mailto|tel):/i.test(address ?? '')
