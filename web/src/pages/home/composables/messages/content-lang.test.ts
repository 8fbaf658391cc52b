/*
 * Covers how script and page language decide together; the same two ideographs count as Japanese
 * or Chinese depending on the page, whose language is restored after each case.
 */
import { afterEach, expect, it } from 'vitest'
import { contentLang } from './content-lang'

const { documentElement } = document
const pageLang = documentElement.lang
afterEach(() => (documentElement.lang = pageLang))

it.each([
  ['en', 'Order 40 ropes', 'en'],
  ['en', '', 'en'],
  ['en', '直しました', 'ja'],
  ['zh', 'ｶﾞﾝﾄﾘｰ', 'ja'],
  ['ja', '直角', 'ja'],
  ['en', '直角', 'zh'],
])('on a page in "%s", takes %j for "%s"', (page, text, language) => {
  documentElement.lang = page
  expect(contentLang(text)).toBe(language)
})
