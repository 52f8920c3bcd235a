const OWN = 'custom:'

/** The key of a property that people have added, for a name that a built-in one has too. */
export const ownPropertyKey = (name: string): string => OWN + name

/** The name of a property as the file and its fields know it. */
export const documentPropertyName = (key: string): string => (key.startsWith(OWN) ? key.slice(OWN.length) : key)

/** Days without a time stand at the hour at which it is the same day nearly everywhere, as other programs write them. */
const DAY_ONLY = 'T10:00:00Z'
export const isWholeDay = (date: string): boolean => date.endsWith(DAY_ONLY)

/** A date as files hold it, from one as people write it, which `Date.parse` has to understand. */
export function propertyDate(text: string): string {
  const date = new Date(text)
  if (/\d:\d/.test(text)) return date.toISOString().replace(/\.\d+Z$/, 'Z')
  const [, day] = /^\s*(\d{4}-\d\d-\d\d)\s*$/.exec(text) ?? []
  const parts = [date.getFullYear(), date.getMonth() + 1, date.getDate()]
  return (day ?? parts.map((part) => String(part).padStart(2, '0')).join('-')) + DAY_ONLY
}
