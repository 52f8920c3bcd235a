/*
 * Brings the settings part of a document up to date by comparing the current model with the
 * original one. `writeSettings` parses the source text, replaces the markup of just those elements
 * whose values differ, and returns the edited part. The values come partly from the settings
 * object and partly from the document and its sections. Throughout, an empty string stands for an
 * element that should not be there.
 */
import { EditablePart } from '@/ooxml'
import type { DocumentProtection, WordDocument, WordSettings } from '@/word/model'
import { tag, toggle, units, valueTag } from './property-table'
import { childOf, childrenNamed } from '../xml/element'
import { writeNoteSettings } from './section'
import { saysTheSame } from './source'

/**
 * The format has one switch for the whole document, so a single header or footer that differs on
 * even pages turns it on.
 */
export const hasEvenPages = ({ sections }: WordDocument) =>
  sections.some(({ header, footer }) => header?.differentOddEven || footer?.differentOddEven)

function writeProtection(protection: DocumentProtection | undefined): string {
  // Mode `none` alone does not mean there is nothing to write: a lock on formatting can stand
  // without any limit on editing, and then `w:edit` is left undefined below.
  if (!protection || (protection.mode === 'none' && !protection.formatting)) return ''
  const { mode, enforcement, formatting, hash, salt, algorithm, spinCount } = protection
  // The older form of a password names its method by a number.
  const isOlder = /^\d+$/.test(algorithm ?? '')
  // The two forms use different attribute names for the same model fields. An algorithm of `4`
  // goes to `w:cryptAlgorithmSid` with the hash in `w:hash`, while `SHA-512` goes to
  // `w:algorithmName` with `w:hashValue`. A missing algorithm takes the newer form.
  const password = isOlder
    ? {
        'w:cryptProviderType': 'rsaFull',
        'w:cryptAlgorithmClass': 'hash',
        'w:cryptAlgorithmType': 'typeAny',
        'w:cryptAlgorithmSid': algorithm,
        'w:cryptSpinCount': spinCount,
        'w:hash': hash,
        'w:salt': salt,
      }
    : { 'w:algorithmName': algorithm, 'w:hashValue': hash, 'w:saltValue': salt, 'w:spinCount': spinCount }
  // Protection without a stated enforcement is written as enforced.
  return tag('w:documentProtection', {
    'w:edit': mode === 'none' ? undefined : mode,
    'w:formatting': formatting,
    'w:enforcement': enforcement ?? true,
    ...password,
  })
}

/** The rules of layout that a document was written for. */
export const writeCompatibilityMode = ({ compatibilityMode: mode }: WordSettings): string =>
  mode === undefined
    ? ''
    : tag('w:compatSetting', {
        'w:name': 'compatibilityMode',
        'w:uri': 'http://schemas.microsoft.com/office/word',
        'w:val': mode,
      })

/** Settings that have changed; all others stay as the part has them. */
export function writeSettings(document: WordDocument, original: WordDocument, source: string): string {
  const part = new EditablePart(source)
  const { root } = part
  // The markup comes as a function so that it is built only after a difference is found.
  const set = (name: string, now: unknown, before: unknown, xml: () => string) => {
    if (!saysTheSame(now, before)) root.setMarkup(name, xml())
  }
  const { settings } = document
  const old = original.settings
  set('w:trackRevisions', document.trackChanges, original.trackChanges, () =>
    document.trackChanges ? '<w:trackRevisions/>' : '',
  )
  for (const key of ['doNotTrackMoves', 'doNotTrackFormatting'] as const) {
    // Undefined and false count as equal here, so a flag that merely became explicit causes no
    // edit.
    set(`w:${key}`, settings[key] ?? false, old[key] ?? false, () => (settings[key] ? `<w:${key}/>` : ''))
  }
  // Page colour is shown only when this switch is present. Presence is all that is compared, so
  // going from one colour to another leaves the element alone. The first section speaks for the
  // document.
  const [color, oldColor] = [document.sections[0]?.pageColor, original.sections[0]?.pageColor]
  set('w:displayBackgroundShape', color !== undefined, oldColor !== undefined, () =>
    color === undefined ? '' : '<w:displayBackgroundShape/>',
  )
  set('w:documentProtection', document.documentProtection, original.documentProtection, () =>
    writeProtection(document.documentProtection),
  )
  // This length is already in points, unlike those of sections, so it goes to `units` without the
  // pixel factor: 36 points become 720.
  set('w:defaultTabStop', settings.defaultTabStopPt, old.defaultTabStopPt, () =>
    valueTag('w:defaultTabStop', units(settings.defaultTabStopPt)),
  )
  set('w:autoHyphenation', settings.__autoHyphenation, old.__autoHyphenation, () =>
    toggle('w:autoHyphenation', settings.__autoHyphenation),
  )
  set('w:evenAndOddHeaders', hasEvenPages(document) ?? false, hasEvenPages(original) ?? false, () =>
    hasEvenPages(document) ? '<w:evenAndOddHeaders/>' : '',
  )
  set('w:characterSpacingControl', settings.characterSpacingControl, old.characterSpacingControl, () =>
    valueTag('w:characterSpacingControl', settings.characterSpacingControl),
  )
  for (const kind of ['footnote', 'endnote'] as const) {
    const now = settings[`${kind}Settings`]
    set(`w:${kind}Pr`, now, old[`${kind}Settings`], () => {
      // The same element names the notes that part pages from their notes.
      const known = childOf(root, `w:${kind}Pr`)
      // The offsets index into `source`, so it must be the very text that the part was parsed
      // from.
      const named = childrenNamed(known, `w:${kind}`).map((one) => source.slice(one.start, one.end))
      // Takes only the children out of the written element, since the wrapper is rebuilt below. An
      // empty result does not match and falls back to an empty string.
      const rules = /^<[^>]*>(.*)<\/[^>]*>$/.exec(writeNoteSettings(`w:${kind}Pr`, now))?.[1] ?? ''
      // The numbering rules must come before the note references in this element. If all rules are
      // cleared, the element still stays as long as it has references to keep.
      return rules || named.length > 0 ? `<w:${kind}Pr>${rules}${named.join('')}</w:${kind}Pr>` : ''
    })
  }
  return part.write()
}
