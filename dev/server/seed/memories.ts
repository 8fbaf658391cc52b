/*
 * Turns short tuples into the memory records of two bots, and repeats the tuples of one of them
 * when a long list is wanted. Both ways go through toMemory, which asks for the date by an age in
 * days and makes the id from the text alone. The texts must therefore differ, or two records share
 * an id.
 */
import { botIds } from '../world/bots'
import { daysAgo } from '../world/teams'
import { stableId } from './sections'

/**
 * The tags are one string with single spaces between them: 'launch aurora' becomes two tags, and a
 * double space would add an empty one.
 */
type Row = [daysAgo: number, layer: string, confidence: number, tags: string, text: string]

/**
 * Written from the newest to the oldest. Nothing here sorts the rows, so seededMemories hands them
 * out in this order.
 */
const MIRA: Row[] = [
  [
    0.02,
    'activity',
    0.9,
    'launch aurora',
    'The launch mail for Aurora goes out on the 14th, after Priya has read it.',
  ],
  [
    0.1,
    'preference',
    0.95,
    'elena mail',
    'Elena wants mails short: the point in the first line, no greeting formulas.',
  ],
  [0.2, 'context', 0.8, 'wismar tides', 'The Hansa needs 0.3 m above normal to enter Wismar.'],
  [1, 'activity', 0.7, 'prices', 'Two competitors raised their berth fees by about 6% this quarter.'],
  [1.1, 'identity', 1, 'team tokyo', 'Kenji leads sales in Japan and prefers to be written to in Japanese.'],
  [1.2, 'note', 0.6, 'launch tokyo', 'デモの台本は五分以内にまとめる。'],
  [
    3,
    'experience',
    0.85,
    'finance mail',
    'Reminders sent on a Tuesday were paid sooner than those sent on a Friday.',
  ],
  [
    3.1,
    'context',
    0.9,
    'finance',
    'The month is closed on its third working day.\nOpen invoices go to Priya first.',
  ],
  [3.2, 'identity', 1, 'team', 'Tomás builds the harbour planner and works from Lisbon.'],
  [6, 'persona', 0.9, 'style', 'Answer plainly, and say so when a figure is an estimate.'],
  [
    6.1,
    'preference',
    0.8,
    'elena tables',
    'Elena reads comparisons as tables, with the recommendation below.',
  ],
  [6.2, 'context', 0.75, 'wismar', 'Jette Lorenz runs the night shift in Wismar and asks on Telegram.'],
  [
    12,
    'experience',
    0.7,
    'prices tables',
    'Price lists from port websites are often a year old: check the date.',
  ],
  [
    12.1,
    'activity',
    0.8,
    'launch aurora',
    'Aurora was shown to five pilot customers; three want to start in spring.',
  ],
  [12.2, 'note', 0.5, 'launch', '发布说明需要同时提供中文版本。'],
  [27, 'context', 0.9, 'finance tables', 'Invoices are due after 30 days; for public ports after 45.'],
  [27.1, 'preference', 0.85, 'style mail', 'Dates in customer mails are written out, never as 03/04.'],
  [27.2, 'context', 0.8, 'wismar tides', 'Tide times come from the hydrographic office, in local time.'],
  [64, 'identity', 1, 'team', 'Northwind makes planning software for small ports on the Baltic.'],
  [64.1, 'identity', 1, 'elena', 'Elena Krüger founded Northwind and lives in Rostock.'],
]

const ATLAS: Row[] = [
  [0.3, 'experience', 0.9, 'tests berths', 'The berth test fails around midnight unless its clock is fixed.'],
  [2, 'preference', 0.95, 'reviews', 'Tomás wants one change to a pull request, with its test.'],
  [2.1, 'context', 0.85, 'harbour berths', 'Berth lengths are stored in centimetres.'],
  [9, 'context', 0.8, 'harbour', 'Releases are cut from main on Thursdays.'],
  [9.1, 'experience', 0.7, 'tests', 'The customer import needs a test with umlauts in every column.'],
]

const ROWS: Record<string, Row[]> = { [botIds.mira]: MIRA, [botIds.atlas]: ATLAS }

function toMemory([days, layer, confidence, tags, memory]: Row) {
  // One date serves both fields, so a seeded memory never looks edited.
  const at = daysAgo(days)
  const metadata = { layer, confidence, tags: tags.split(' ') }
  // A new wording gives the memory a new id; a new age, layer or tag does not.
  return { id: stableId(`memory ${memory}`), memory, created_at: at, updated_at: at, metadata }
}

/**
 * A bot without rows gets an empty list. The records are built anew on each call, dates included.
 */
export const seededMemories = (botId: string) => (ROWS[botId] ?? []).map(toMemory)

/** A long memory, twelve entries to a day. */
export const manyMemories = (count: number) =>
  Array.from({ length: count }, (_, index) => {
    // Skips the row's own age, since the index gives the new one. The remainder stays inside the
    // list, which is why the ! holds. With 20 rows, index 30 takes row 10, dates it 2.5 days back
    // and ends its text in (31).
    const [, layer, confidence, tags, text] = MIRA[index % MIRA.length]!
    // The number in the text keeps the ids apart when the same row comes round again.
    return toMemory([index / 12, layer, confidence, tags, `${text} (${index + 1})`])
  })
