import { expect, it } from 'vitest'
import { backupFilename } from './backup-sections'

it.each([
  ['Sales Desk #2', 'Sales-Desk-2'],
  ['../My bot!!', 'My-bot'],
  ['助手', 'id.7'],
  [' ', 'id-7'],
])('names the archive of %j after %s', (botName, part) => {
  const name = backupFilename('id.7', botName, new Date('2025-03-04T05:06:07.089Z'))
  expect(name).toBe(`bot-${part}-2025-03-04T05-06-07.089Z.tavro.zip`)
})
