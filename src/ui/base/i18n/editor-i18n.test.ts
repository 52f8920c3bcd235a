/*
 * Checks how EditorI18n finds, fills and counts texts, how catalogs rank against each other, and
 * how the injection helpers hand an instance to components. The lookup cases share two instances
 * built at load, one English and one Chinese, so no test may register texts on them; the
 * registering tests build their own. The last two tests run the helpers in a bare effect scope and
 * in a server-side render, neither of which needs a DOM.
 */
import { describe, expect, test, vi } from 'vitest'
import { createSSRApp, effectScope, h } from 'vue'
import { renderToString } from 'vue/server-renderer'
import { EditorI18n } from './editor-i18n'
import { createEditorI18n, provideEditorTexts, useEditorI18n } from './injection'
import { defineTexts } from './texts'

const catalogs = defineTexts({
  greeting: ['Hello {name}', '你好，{name}'],
  'pages.one': ['{count} page', '{count} 页'],
  'pages.other': ['{count} pages', '{count} 页'],
  plain: ['{count} of {total}', '{total} 之 {count}'],
})
const english = new EditorI18n({ catalogs: { ...catalogs, 'en-US': { ...catalogs['en-US'], only: 'English only' } } })
/**
 * The spread's English catalog is replaced, not extended, so a greeting found here can only come
 * from the Chinese one, and 'only' can only come from the fallback.
 */
const chinese = new EditorI18n({ locale: 'zh-CN', catalogs: { ...catalogs, 'en-US': { only: 'English only' } } })

// The texts are worked out while this table is built, before any case runs. In the 'plain' case
// the count argument 3 beats the count 9 among the parameters. UTC is pinned because instant 0
// still falls in 1969 west of Greenwich.
test.each([
  ['fills a placeholder', english.textFor('greeting', { name: 'Lin' }), 'Hello Lin'],
  ['leaves a placeholder without a parameter', english.textFor('greeting'), 'Hello {name}'],
  ['lets a parameter keep its own placeholder', english.textFor('greeting', { name: '{name}' }), 'Hello {name}'],
  ['speaks Chinese', chinese.textFor('greeting', { name: '林' }), '你好，林'],
  ['falls back to English', chinese.textFor('only'), 'English only'],
  ['shows an unknown key, filled', english.textFor('no.{name}', { name: 'x' }), 'no.x'],
  ['one in English', english.tc('pages', 1), '1 page'],
  ['two in English', english.tc('pages', 2), '2 pages'],
  ['one in Chinese', chinese.tc('pages', 1), '1 页'],
  ['the bare key as last resort', english.tc('plain', 3, { count: 9, total: 4 }), '3 of 4'],
  ['an unknown plural', english.tc('none', 3), 'none'],
  ['numbers', english.number(1234.5), '1,234.5'],
  ['dates', english.date(0, { timeZone: 'UTC', year: 'numeric' }), '1970'],
])('%s', (_, text, expected) => expect(text).toBe(expected))

test("dates are told as in the reader's region, where people speak the language of the texts", () => {
  const region = vi.spyOn(Intl.DateTimeFormat.prototype, 'resolvedOptions')
  region.mockReturnValue({ locale: 'en-GB' } as Intl.ResolvedDateTimeFormatOptions)
  // Both instances are older than the spy, so the region has to be read after construction.
  // British English applies to the English texts, hence 01/01/1970 and not 1/1/1970; the Chinese
  // ones keep their own format.
  const dates = [english, chinese].map((i18n) => i18n.date(0, { timeZone: 'UTC' }))
  // Restored before the assertion, so that a failed comparison can't leave the patched prototype
  // to later tests.
  region.mockRestore()
  expect(dates).toEqual(['01/01/1970', '1970/1/1'])
})

test('reports every key it looked for in vain', () => {
  const onMissingKey = vi.fn()
  new EditorI18n({ onMissingKey }).tc('pages', 1)
  // The order is the search path: the form for the count, then the general form, then the bare
  // key. That last key is reported twice, so a handler must bear repeats.
  expect(onMissingKey.mock.calls.map(([key]) => key)).toEqual(['pages.one', 'pages.other', 'pages', 'pages'])
})

describe('registering', () => {
  test('the first catalog keeps a key, an overriding one takes it, the same record counts once', () => {
    const i18n = new EditorI18n()
    const first: Record<string, string> = { a: 'first' }
    i18n.registerCatalog('en-US', first)
    i18n.registerCatalog('en-US', { a: 'second', b: 'second' })
    expect([i18n.textFor('a'), i18n.textFor('b')]).toEqual(['first', 'second'])
    // Changing a record after it was registered has no effect, even if it is registered again: 'c'
    // stays unknown and comes back as its own key.
    first.c = 'late'
    i18n.registerCatalog('en-US', first)
    expect(i18n.textFor('c')).toBe('c')
    i18n.registerCatalog('en-US', { a: 'third' }, { override: true })
    expect(i18n.textFor('a')).toBe('third')
  })

  test("a caller's catalogs are stronger than its overrides, and both than the kit's texts", () => {
    const overrides = { 'en-US': { 'common.cancel': 'Stop', 'common.save': 'Keep' } }
    const own = { catalogs: { 'en-US': { 'common.cancel': 'Close' } }, overrides }
    const texts = (locale: string) => {
      const i18n = createEditorI18n({ ...own, locale })
      return ['common.cancel', 'common.save', 'common.open'].map((key) => i18n.textFor(key))
    }
    expect(texts('en-US')).toEqual(['Close', 'Keep', 'Open'])
    // The stronger catalogs hold English only, and a Chinese text from the kit still wins over
    // them: locale comes before rank.
    expect(texts('zh-CN')).toEqual(['取消', '保存', '打开'])
  })

  test('texts of an area join whatever object the holder carries later', () => {
    const scope = effectScope()
    const holder = scope.run(() => useEditorI18n(catalogs))!
    const before = holder.value
    // The new object never saw these catalogs; they must join it at once, as the next line reads
    // without waiting for a tick.
    holder.value = createEditorI18n({ locale: 'zh-CN' })
    expect(holder.value.textFor('greeting', { name: '林' })).toBe('你好，林')
    holder.value = before
    scope.stop()
  })
})

test('an editor speaks its own language itself, like everything within it', async () => {
  const spoken: string[] = []
  const listen = () => void spoken.push(useEditorI18n(catalogs).value.textFor('greeting', { name: '林' }))
  // The comma expression listens during the child's setup, then returns a render function that
  // draws nothing.
  const part = () => h({ setup: () => (listen(), () => null) })
  const setup = () => {
    provideEditorTexts(catalogs, { locale: 'zh-CN' })
    // Vue's plain inject would look only at the ancestors' values, so this call checks that a
    // component also gets what it has just provided itself.
    listen()
    return part
  }
  await renderToString(createSSRApp({ setup }))
  expect(spoken).toEqual(['你好，林', '你好，林'])
})
