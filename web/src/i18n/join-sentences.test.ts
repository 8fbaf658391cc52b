import { expect, it } from 'vitest'
import { joinSentences } from './join-sentences'

it.each<[(string | false | undefined)[], string]>([
  [['Saved.', '', 'Try again'], 'Saved. Try again'],
  [['Rate limit reached', 'It resets at 9:00.'], 'Rate limit reached. It resets at 9:00.'],
  [['额度已用尽', false, '请联系团队管理员。'], '额度已用尽。请联系团队管理员。'],
  [['「Mira」を切断しますか？', '元に戻せません。'], '「Mira」を切断しますか？元に戻せません。'],
  [['Model is busy.', '请稍后重试'], 'Model is busy. 请稍后重试'],
  [[undefined, ''], ''],
])('joins %j', (sentences, text) => {
  expect(joinSentences(...sentences)).toBe(text)
})
