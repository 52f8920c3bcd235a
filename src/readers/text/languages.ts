/*
 * Finds the highlighting language for a file name and hands out the highlighter with its grammars.
 * The table is written by language and turned round once, at load, into a map by extension. A
 * lookup cuts the name down to its extension, asks that map, and then asks the highlighter whether
 * it really has such a grammar.
 */
import highlighter from 'highlight.js/lib/common'
import dart from 'highlight.js/lib/languages/dart'
import dos from 'highlight.js/lib/languages/dos'
import latex from 'highlight.js/lib/languages/latex'
import powershell from 'highlight.js/lib/languages/powershell'
import protobuf from 'highlight.js/lib/languages/protobuf'
import scala from 'highlight.js/lib/languages/scala'

/**
 * Keys must be names that the highlighter knows. Extensions are in lower case, because names are
 * lowered before the lookup, with a single space between them.
 */
const extensionsByLanguage = {
  javascript: 'js mjs cjs jsx',
  typescript: 'ts mts cts tsx',
  json: 'json jsonl jsonc ipynb',
  css: 'css',
  xml: 'html htm xml svg vue',
  markdown: 'md markdown',
  python: 'py pyw',
  ruby: 'rb',
  bash: 'sh bash zsh',
  yaml: 'yml yaml',
  ini: 'toml ini properties conf cfg env editorconfig npmrc',
  java: 'java',
  c: 'c h',
  cpp: 'cpp hpp cc cxx',
  csharp: 'cs',
  go: 'go',
  rust: 'rs',
  sql: 'sql',
  php: 'php',
  swift: 'swift',
  kotlin: 'kt kts',
  less: 'less',
  scss: 'scss',
  diff: 'diff patch',
  plaintext: 'txt log',
  groovy: 'gradle groovy',
  powershell: 'ps1 psm1',
  dos: 'bat cmd',
  lua: 'lua',
  r: 'r',
  perl: 'pl pm',
  dart: 'dart',
  scala: 'scala',
  protobuf: 'proto',
  graphql: 'graphql gql',
  latex: 'tex',
}

/** Language by file extension. */
export const EXTENSION_LANGUAGES: ReadonlyMap<string, string> = new Map(
  Object.entries(extensionsByLanguage).flatMap(([language, extensions]) =>
    extensions.split(' ').map((extension) => [extension, language] as const),
  ),
)

const furtherGrammars = { dart, dos, latex, powershell, protobuf, scala }

/** The highlighter with all grammars of the table. */
export function codeHighlighter(): typeof highlighter {
  for (const [language, grammar] of Object.entries(furtherGrammars)) {
    // The highlighter is one shared instance, so later calls find these grammars there and
    // register nothing again.
    if (!highlighter.getLanguage(language)) highlighter.registerLanguage(language, grammar)
  }
  return highlighter
}

/** The language of a file's content; "plaintext" where there is no grammar for it. */
export function languageForFileName(fileName = ''): string {
  const name = fileName.slice(Math.max(fileName.lastIndexOf('/'), fileName.lastIndexOf('\\')) + 1).toLowerCase()
  const isNamed = name === 'dockerfile' || name === 'makefile'
  // Without a dot the whole name is looked up, as lastIndexOf gives -1: "go" asks for "go". ".env"
  // asks for "env", which leads to ini.
  const language = isNamed ? name : EXTENSION_LANGUAGES.get(name.slice(name.lastIndexOf('.') + 1))
  return language && codeHighlighter().getLanguage(language) ? language : 'plaintext'
}
