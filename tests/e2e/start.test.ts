/*
 * Checks that the page loads with its title and main region, and that its policy for scripts is in
 * force.
 */
import { expect, inject } from 'vitest'
import { test } from './open-page'

test('the page starts without faults', async ({ openPage }) => {
  const page = await openPage()
  expect(await page.title()).toBe('Vornhall')
  await page.getByRole('main').waitFor()
})

test('page and server refuse scripts from elsewhere', async ({ openPage }) => {
  const page = await openPage()
  const policy = await page.locator('meta[http-equiv="Content-Security-Policy"]').getAttribute('content')
  expect(policy).toContain("script-src 'self' blob: 'wasm-unsafe-eval'")
  // The header must equal the page's own tag to the letter, so a change to one has to be made to
  // both.
  expect((await fetch(inject('pageUrl'))).headers.get('Content-Security-Policy')).toBe(policy)
})
