/**
 * The relationships that markup names: by attributes with a prefix of their namespace, whichever that is, and by those of
 * older drawings. `more` declares prefixes where the markup is a piece of a part.
 */
export function namedLinks(markup: string, more = ''): Set<string> {
  const declared = /\sxmlns:([\w.-]+)\s*=\s*["'][^"']*\/officeDocument\/(?:2006\/)?relationships["']/g
  const prefixes = new Set(['r'])
  for (const text of [more, markup]) for (const [, prefix] of text.matchAll(declared)) prefixes.add(prefix!)
  const escaped = [...prefixes].map((one) => one.replaceAll('.', '\\.')).join('|')
  const names = new RegExp(`\\s(?:(?:${escaped}):[\\w.-]+|[\\w.-]+:relid)\\s*=\\s*["']([^"']+)["']`, 'g')
  return new Set(Array.from(markup.matchAll(names), ([, id]) => id!))
}
