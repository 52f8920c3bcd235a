/** "www.example.com" means a page and "a@b.c" somebody, but "notes.md" may be a file beside this one. */
export function fullAddress(text: string): string {
  const typed = text.trim()
  if (/^[^\s/@:]+@[^\s/@:]+\.[^\s/@:]+$/.test(typed)) return `mailto:${typed}`
  const isPage = /^(?:www\.\S|[a-z\d][a-z\d.-]*\.(?:(?:com|org|net|edu|gov|info)(?![^/?#:])|[a-z]{2,}\/))/i.test(typed)
  return isPage ? `https://${typed}` : typed
}
