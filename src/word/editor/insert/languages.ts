/** Languages that word processors check, by their tags. */
const LANGUAGES =
  'en-US en-GB zh-CN zh-TW ar-SA cs-CZ da-DK de-DE el-GR es-ES fi-FI fr-FR he-IL hi-IN hu-HU id-ID it-IT ja-JP ko-KR nb-NO nl-NL pl-PL pt-BR pt-PT ro-RO ru-RU sv-SE th-TH tr-TR uk-UA vi-VN'.split(
    ' ',
  )

/** By their names in the reader's language; the document's own is always among them. */
export function languageItems(current: string | undefined, locale: string) {
  const names = new Intl.DisplayNames([locale], { type: 'language' })
  const nameOf = (id: string) => {
    try {
      return names.of(id) ?? id
    } catch {
      return id
    }
  }
  const ids = !current || LANGUAGES.includes(current) ? LANGUAGES : [current, ...LANGUAGES]
  return ids
    .map((id) => ({ id, label: nameOf(id), checked: id === current }))
    .sort((a, b) => a.label.localeCompare(b.label, locale))
}
