import { KernelFailure } from '@/kernels/frame'
import {
  parseThemeColorReference,
  type PptxRunStyle,
  type PptxTheme,
  resolveThemeColorReference,
  type ThemeRefs,
} from '@/presentation/model'
import { isTypefaceReference, typefaceIn } from '../theme/typeface'

type Fields = Readonly<Record<string, unknown>>

function colorOf(reference: string, theme: PptxTheme | undefined): string {
  try {
    return resolveThemeColorReference(parseThemeColorReference(reference)!, theme)
  } catch (cause) {
    throw new KernelFailure('InvalidAction', cause instanceof Error ? cause.message : String(cause), undefined, {
      cause,
    })
  }
}

/** In a text that says its languages. Themes may leave the typefaces for other scripts open. */
function fontOf(name: string, theme: PptxTheme | undefined, text: Fields): string | undefined {
  const { language, alternateLanguage } = text as Pick<PptxRunStyle, 'language' | 'alternateLanguage'>
  const found = typefaceIn(theme, name, language) ?? typefaceIn(theme, name, alternateLanguage)
  return found ?? (name.endsWith('-lt') ? 'Arial' : undefined)
}

/** The value with concrete colours and fonts; the references that stood in it are noted under their paths. */
function resolved(
  value: unknown,
  path: string,
  theme: PptxTheme | undefined,
  refs: Record<string, string>,
  around: Fields = {},
): unknown {
  if (typeof value === 'string') {
    if (value.startsWith('theme:')) {
      refs[path] = value
      return colorOf(value, theme)
    }
    if (isTypefaceReference(value)) {
      refs[path] = value
      return fontOf(value, theme, around)
    }
    return value
  }
  if (Array.isArray(value)) return value.map((item, index) => resolved(item, `${path}.${index}`, theme, refs))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [
      name,
      // Records that were resolved before keep their own references.
      name === 'themeRefs' ? item : resolved(item, `${path}.${name}`, theme, refs, value as Fields),
    ]),
  )
}

/** The value in the theme's colours and fonts, for markup that is written without references to it. */
export const inTheme = <Value>(value: Value, theme: PptxTheme | undefined): Value =>
  resolved(value, '', theme, {}) as Value

const concreteOf = (reference: string, theme: PptxTheme | undefined, record: Fields) =>
  reference.startsWith('+') ? fontOf(reference, theme, record) : colorOf(reference, theme)

/** What fields of another record say of their theme, as far as their values still are what it gives. */
const carriedRefs = ({ themeRefs, ...fields }: Fields, theme: PptxTheme | undefined) =>
  Object.entries((themeRefs ?? {}) as ThemeRefs).filter(
    ([path, reference]) => valueAt(fields, path) === concreteOf(reference, theme, fields),
  )

/**
 * The record with these fields; `null` and undefined remove one. Theme colours and fonts are resolved and remembered,
 * those that stood behind replaced fields forgotten, as is the colour that letters had only for their ground.
 */
export function withFields<T extends object>(record: T, fields: Fields, theme: PptxTheme | undefined): T {
  const next: Record<string, unknown> = { ...(record as Fields) }
  const names = [...Object.keys(fields), ...('color' in fields ? ['unlinkedColor'] : [])]
  const old = (record as { readonly themeRefs?: ThemeRefs }).themeRefs ?? {}
  const refs: Record<string, string> = Object.fromEntries(
    Object.entries(old).filter(([path]) => !names.some((name) => path === name || path.startsWith(`${name}.`))),
  )
  if ('color' in fields) {
    delete next.wantedPaint
    delete next.unlinkedColor
  }
  if ('bulletColor' in fields) delete next.wantedBulletPaint
  if ('themeRefs' in fields) Object.assign(refs, Object.fromEntries(carriedRefs(fields, theme)))
  for (const [name, value] of Object.entries(fields)) {
    if (name === 'themeRefs') continue
    if (value === null || value === undefined) delete next[name]
    else next[name] = resolved(value, name, theme, refs, { ...record, ...fields })
  }
  if (Object.keys(refs).length > 0) next.themeRefs = refs
  else delete next.themeRefs
  return next as T
}

/** The record in the colours and fonts of another theme, with all that it holds. Unchanged parts are shared. */
export function retheme<T>(value: T, theme: PptxTheme): T {
  if (Array.isArray(value)) {
    let isChanged = false
    const items = value.map((item: unknown) => {
      const next = retheme(item, theme)
      isChanged ||= next !== item
      return next
    })
    return isChanged ? (items as T) : value
  }
  if (typeof value !== 'object' || value === null) return value
  let next: Record<string, unknown> | undefined
  for (const [name, item] of Object.entries(value)) {
    if (name === 'themeRefs') continue
    const changed = retheme(item, theme)
    if (changed === item) continue
    next ??= { ...(value as Fields) }
    next[name] = changed
  }
  const { themeRefs } = value as { readonly themeRefs?: ThemeRefs }
  for (const [path, reference] of Object.entries(themeRefs ?? {})) {
    const concrete = concreteOf(reference, theme, value as Fields)
    if (valueAt(next ?? value, path) === concrete) continue
    next = withValueAt(next ?? (value as Fields), path.split('.'), concrete) as Record<string, unknown>
  }
  return (next as T | undefined) ?? value
}

const valueAt = (record: unknown, path: string): unknown =>
  path.split('.').reduce((at, name) => (at as Fields | undefined)?.[name], record)

function withValueAt(record: unknown, [name, ...rest]: readonly string[], value: unknown): unknown {
  if (name === undefined) return value
  if (Array.isArray(record)) return record.with(Number(name), withValueAt(record[Number(name)], rest, value))
  if (typeof record !== 'object' || record === null) return record
  if (rest.length === 0 && value === undefined) {
    const { [name]: _, ...others } = record as Fields
    return others
  }
  return { ...record, [name]: withValueAt((record as Fields)[name], rest, value) }
}
