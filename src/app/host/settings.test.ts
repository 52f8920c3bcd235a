/*
 * Feeds `readAppSettings` stored texts from absent to damaged through a stub that has only
 * `getItem`, and checks that valid fields survive one by one while the others take their defaults.
 */
import { expect, test } from 'vitest'
import { type AppSettings, defaultAppSettings, readAppSettings } from './settings'

test.each<[string | null, Partial<AppSettings>]>([
  [null, {}],
  ['null', {}],
  ['7', {}],
  ['[]', {}],
  ['{"language"', {}],
  [
    '{"language":"fr","reduceMotion":"yes","openAiActivityAutomatically":false,"x":1}',
    { openAiActivityAutomatically: false },
  ],
  ['{"language":"en","reduceMotion":true}', { language: 'en', reduceMotion: true }],
])('stored settings %s', (text, kept) => {
  const settings = readAppSettings({ getItem: () => text })
  expect(settings).toEqual({ ...defaultAppSettings, ...kept })
  // `toEqual` would also pass for the shared defaults object itself, which a caller could then
  // change for everyone.
  expect(settings).not.toBe(defaultAppSettings)
})

test('storage that is forbidden gives the defaults', () => {
  const getItem = () => {
    throw new Error('forbidden')
  }
  expect(readAppSettings({ getItem })).toEqual(defaultAppSettings)
})
