/*
 * Rewrites the `hyperlink` strings in a batch of commands into slide paths, ids or full addresses
 * before the commands are used. Each command is walked to any depth and rebuilt with resolved
 * links, and the first link that resolves to nothing throws an error naming its command and field.
 */
import { type AiCommandInput, aiError } from '@/core/ai'
import { fullAddress, isLinkAddress, type PptxDocument } from '../model'

type Fields = Readonly<Record<string, unknown>>

/**
 * Links lead to an address or to a slide. Callers name those as people do: "www.example.com", or "slide 3". Anything else
 * would lead nowhere, and be gone from the file.
 */
export function withLinkTargets(deck: PptxDocument, commands: readonly AiCommandInput[]): readonly AiCommandInput[] {
  // Ids are gathered from the whole batch first, so a link may name an id that a later command
  // carries.
  const made = new Set(commands.flatMap(({ id }) => (typeof id === 'string' ? [id] : [])))
  return commands.map((command, commandIndex) => {
    const targetOf = (link: string, path: string): string => {
      const slide = slideOf(deck, link)
      if (slide) return slide.path ?? slide.id
      const address = fullAddress(link)
      // A bare word that becomes an address merely through `fullAddress` is refused: without a dot
      // or an @ it is more likely a mistyped slide.
      if (made.has(link) || (isLinkAddress(address) && (address === link || /[.@]/.test(link)))) {
        return made.has(link) ? link : address
      }
      const message = `A link can’t lead to ${JSON.stringify(link)}. Give an address such as "https://example.com", or the id of a slide.`
      throw aiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}]${path}` })
    }
    const linked = (value: unknown, path: string): unknown => {
      if (Array.isArray(value)) return value.map((one, index) => linked(one, `${path}[${index}]`))
      if (typeof value !== 'object' || value === null) return value
      const fields = Object.entries(value).map(([name, field]) => {
        const place = `${path}.${name}`
        const isTarget = name === 'hyperlink' && typeof field === 'string' && field !== ''
        return [name, isTarget ? targetOf(field.trim(), place) : linked(field, place)]
      })
      return Object.fromEntries(fields) as Fields
    }
    return JSON.stringify(command).includes('"hyperlink":') ? (linked(command, '') as AiCommandInput) : command
  })
}

function slideOf({ slides }: PptxDocument, link: string) {
  const known = slides.find(({ id, path }) => id === link || path === link)
  // People count from one: "slide 3", "#3" and "3" give `slides[2]`, while "0" finds nothing. An
  // exact id or path wins over the number.
  const number = /^#?\s*(?:slide\s*)?(\d{1,4})$/i.exec(link)?.[1]
  return known ?? (number === undefined ? undefined : slides[Number(number) - 1])
}
