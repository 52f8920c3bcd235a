/**
 * Lets the host replace the addresses in raw HTML through two optional callbacks. Start tags are
 * found first, then the address attributes within each, and every value found goes to the callback
 * that its tag and attribute call for. Only a string as answer changes anything.
 */
export interface LinkContext {
  readonly source: 'markdown' | 'html'
  readonly tag: string
}

export interface ResourceContext extends LinkContext {
  readonly attribute: string
  readonly kind: 'image' | 'media' | 'other'
}

/** Gives an address of the document its place in the host; anything but a text leaves it. */
export type LinkResolver = (address: string, context: LinkContext) => unknown
export type ResourceResolver = (address: string, context: ResourceContext) => unknown

export interface ReferenceResolvers {
  readonly resolveLink?: LinkResolver
  readonly resolveResource?: ResourceResolver
}

/**
 * Quoted values are matched whole, so a ">" inside one doesn't end the tag.
 */
const startTag = /<([a-z][\w:-]*)((?:\s+|\/|[^\s"'<>/=]+(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>`]+))?)*)>/gi
/**
 * The name must follow a blank, a slash or the start, which keeps "data-src" from being read as
 * "src" or "data".
 */
const reference = /(^|[\s/])(srcset|poster|src|href|data)(\s*=\s*)(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+))/gi

/** Raw HTML with its addresses resolved; everything else stays as it was written. */
export function resolveHtmlReferences(html: string, resolvers: ReferenceResolvers): string {
  return html.replaceAll(startTag, (whole, name: string, attributes: string) => {
    const tag = name.toLowerCase()
    const resolved = attributes.replaceAll(
      reference,
      (
        text: string,
        lead: string,
        attribute: string,
        equals: string,
        double?: string,
        single?: string,
        bare?: string,
      ) => {
        const value = resolveReference(double ?? single ?? bare ?? '', tag, attribute.toLowerCase(), 'html', resolvers)
        if (value === undefined) return text
        // A bare value gets double quotes, since the new address may hold blanks. Only the quote
        // in use is escaped.
        const quote = single === undefined ? '"' : "'"
        const escaped = value.replaceAll(quote, quote === '"' ? '&quot;' : '&#39;')
        return `${lead}${attribute}${equals}${quote}${escaped}${quote}`
      },
    )
    return resolved === attributes ? whole : `<${name}${resolved}>`
  })
}

/** The new address; nothing where it stays. */
export function resolveReference(
  value: string,
  tag: string,
  attribute: string,
  source: LinkContext['source'],
  { resolveLink, resolveResource }: ReferenceResolvers,
): string | undefined {
  let answer: unknown
  // On "link" and "image" an href loads something, so it counts as a resource. An href on other
  // tags than these and "a" asks nobody and stays.
  if (attribute !== 'href' || tag === 'link' || tag === 'image') {
    answer = resolveResource?.(value, { attribute, kind: resourceKind(tag), source, tag })
  } else if (tag === 'a') answer = resolveLink?.(value, { source, tag })
  return typeof answer === 'string' ? answer : undefined
}

function resourceKind(tag: string): ResourceContext['kind'] {
  // The tag alone decides: the poster of a video is reported as media, and the host can tell it by
  // the attribute.
  if (['img', 'image', 'input'].includes(tag)) return 'image'
  return ['audio', 'video', 'source', 'track'].includes(tag) ? 'media' : 'other'
}
