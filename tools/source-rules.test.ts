import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, normalize } from 'node:path'
import { expect, test } from 'vitest'
import { root } from './root.mjs'

const files = (readdirSync(join(root, 'src'), { recursive: true }) as string[])
  .filter((file) => /\.(ts|vue)$/.test(file))
  .map((file) => `src/${file.replaceAll('\\', '/')}`)
  .sort()
const read = (file: string) => readFileSync(join(root, file), 'utf8')

/** Components that may write markup into the page: each makes or cleans that markup itself. */
const mayUseHtml = ['src/word/render/objects/WordEquation.vue']

test('only listed components write markup into the page', () => {
  const using = files.filter((file) => file.endsWith('.vue') && /\sv-html\b/.test(read(file)))
  expect(using).toEqual(mayUseHtml)
})

/** Names, signs, units, letters that show a font, cell references and rules for printing are the same in every language. */
const speakForThemselves =
  /^(?:Vornhall|fx|AI|Tab|Ctrl.*|USD|https:\/\/|(?:Aa)(?:Bb|Cc)*|@(?:media|page) .*|(?:&[A-Z ]|[A-Z]+\d*:[A-Z]+\d*|[^\p{L}]|(?<!\p{L})(?:ms|pt|px)(?!\p{L}))+|[^\p{L}]*\p{L}?[^\p{L}]*)$/u

test('what people read stands in texts, in both languages, not in components', () => {
  const spoken = files
    .filter((file) => file.endsWith('.vue'))
    .flatMap((file) => {
      const template = /\n<template>([^]*)\n<\/template>/.exec(read(file))?.[1] ?? ''
      const plain = template.replaceAll(/<!--[^]*?-->|\{\{[^]*?\}\}/g, '')
      const attributes = [...plain.matchAll(/\s(?:[a-z-]*label|title|placeholder|alt|description)="([^"]+)"/g)]
      const between = plain.replaceAll(/<[a-zA-Z/](?:"[^"]*"|[^<>"])*>/g, '\n').split('\n')
      return [...attributes.map(([, text]) => text!), ...between]
        .map((text) => text.trim())
        .filter((text) => !speakForThemselves.test(text))
        .map((text) => `${file}: ${text}`)
    })
  expect(spoken).toEqual([])
})

/** Elements that hold a whole page or document: the browser asks them anew for every element that comes or goes. */
const wholePage =
  /(?:^|[\s,(>+~}])(?:\*|:root|(?:html|body|[.#][\w-]+-(?:app|editor|canvas|document|viewer|workspace))(?![\w-])[^\s,{>]*):has\(/m

test('no style asks a whole page or document what it has', () => {
  const asking = (readdirSync(join(root, 'src'), { recursive: true }) as string[])
    .filter((file) => /\.(css|vue)$/.test(file))
    .filter((file) => wholePage.test(read(`src/${file}`).replaceAll(/<script[^]*?<\/script>/g, '')))
  expect(asking).toEqual([])
})

/** What lies outside the source: tools that only checks use, and the package's own data. */
const mayBeReached =
  /\/(?:tools\/(?:documents\/(?:kind|connected-application|hands|saved-package|second-opinion\.mjs|transfer)|bench\/benchmark|look\/drawing)|package\.json)$/

test('relative imports stay inside their folder, so that nothing goes round its front door', () => {
  // The folders below these four have front doors of their own.
  const folderOf = (path: string) => /^src\/(?:(?:text|graphics|core|ui)\/)?[^/]+/.exec(path.replaceAll('\\', '/'))?.[0]
  // Tests may reach for what loads late, so as not to wait for it.
  const shipped = files.filter((file) => !/\.(test|bench|fixture)\.ts$/.test(file))
  const escaping = shipped.flatMap((file) =>
    [...read(file).matchAll(/(?:from|import\(|import) ?['"](\.\.\/[^'"]+)['"]/g)]
      .filter(([, path]) => !mayBeReached.test(path!))
      .filter(([, path]) => folderOf(normalize(join(dirname(file), path!))) !== folderOf(file))
      .map(([, path]) => `${file}: ${path}`),
  )
  expect(escaping).toEqual([])
})
