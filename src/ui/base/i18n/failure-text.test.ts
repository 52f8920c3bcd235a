/*
 * Checks the sentence that `failureText` picks for many kinds of failure, against a Chinese
 * `EditorI18n` built from the kit's texts and two local ones. Later tests depend on what the
 * module remembers per error object, so they pass the same object to successive calls.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { failureText, noteSaveFailure } from './failure-text'
import { createEditorI18n } from './injection'
import { defineTexts } from './texts'

/**
 * Sentences expected below but not defined here, such as that for `BinaryData`, come from the
 * kit's own texts, which `createEditorI18n` registers first.
 */
const i18n = createEditorI18n({
  locale: 'zh-CN',
  catalogs: defineTexts({ 'text.failure.limit': ['Too long', '太长'], 'failure.Gap': ['Line {line}', '第 {line} 行'] }),
})
/**
 * The fixed message shows when no text was found: a result of `as thrown` is the error's own
 * message.
 */
const failure = (code: string, details?: object) => Object.assign(new Error('as thrown'), { code, details })

// What browsers say about their insides is logged.
const log = vi.spyOn(console, 'error').mockImplementation(() => {})
afterAll(() => log.mockRestore())

// `failure.Gap` needs `line`: details with `line: 3` give `第 3 行`, while without details `saysAll`
// rejects the sentence and the message remains. A numeric code marks an error as internal, so its
// message is not shown.
test.each([
  ['by its code', failure('BinaryData'), '此文件不是文本文件，或部分内容已损坏。'],
  ['by the reason in its details', failure('Other', { reason: 'Gap', line: 3 }), '第 3 行'],
  ['by its name', new DOMException('as thrown', 'NotReadableError'), expect.stringContaining('请重新打开')],
  [
    'by the key that it names',
    Object.assign(failure('limit'), { key: 'failure.Gap', parameters: { line: 4 } }),
    '第 4 行',
  ],
  [
    'through what caused it',
    new Error('as thrown', { cause: failure('BinaryData') }),
    '此文件不是文本文件，或部分内容已损坏。',
  ],
  ['in the words of the area', failure('limit'), '太长'],
  ['as thrown where nobody knows better', failure('unknown'), 'as thrown'],
  ['as thrown where the details are missing', failure('Gap'), 'as thrown'],
  ['without a message', Object.assign(new Error(''), { name: 'Odd' }), 'Odd'],
  ['in general about what browsers say', new TypeError('x is not a function'), expect.stringContaining('请重试')],
  [
    'in general about what libraries say',
    Object.assign(new Error('invalid distance'), { code: 3 }),
    expect.stringContaining('请重试'),
  ],
  [
    'of its parts that are missing',
    new TypeError('Failed to fetch dynamically imported module: x'),
    expect.stringContaining('加载'),
  ],
  ['what is no error', 'plain', 'plain'],
])('a failure speaks %s', (_, error, expected) => expect(failureText(i18n, error, 'text')).toEqual(expected))

// The first call stores its answer under the error. Without an area, the second would try only
// `failure.limit`, not `text.failure.limit`.
test('who passes a failure on says it in the words of its area', () => {
  const error = failure('limit')
  failureText(i18n, error, 'text')
  expect(failureText(i18n, error)).toBe('太长')
})

// The plain `Error` keeps its message after the lead sentence. The `TypeError` yields only the
// general sentence, which is dropped here.
test('why a device took no file follows on what it means', () => {
  const [full, inner] = [new Error('The disk is full.'), new TypeError('x is not a function')]
  for (const error of [full, inner]) noteSaveFailure(error)
  expect(failureText(i18n, full)).toMatch(/^无法保存文件。.*The disk is full\.$/)
  expect(failureText(i18n, inner)).toBe('无法保存文件。您的更改仍然保留。')
})

// No area is given, so the repeated answer rests on the connection state stored at the first call.
// A new error object would be judged by the connection at that time.
test('what failed without a connection is still said so when the line is back', () => {
  const missing = new TypeError('Failed to fetch dynamically imported module: y')
  vi.stubGlobal('navigator', { onLine: false })
  const said = failureText(i18n, missing)
  vi.unstubAllGlobals()
  expect(said).toContain('没有网络连接')
  expect(failureText(i18n, missing)).toBe(said)
})
