/*
 * Supplies the starting contents of the bots' workspaces as one table, from the bot's name to
 * relative paths to contents. Text is put together line by line, pictures are read from the media
 * folder beside this module, and the PDF and Word files are generated. All of it is built once,
 * when the module is loaded, and not for each workspace. The values are therefore shared: code
 * that fills a workspace should copy the byte arrays before changing them. Entries are either
 * strings or bytes, so whoever writes them out must handle both.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { makeDocx, makePdf } from './documents'

/**
 * Read synchronously while the table is being built, so a missing picture fails the import and not
 * a later request. The path starts from this module's own folder, which makes it independent of
 * the directory the server was started in. Without an encoding the result is a Buffer, so the
 * bytes of a JPEG arrive unchanged.
 */
const picture = (name: string) => readFileSync(join(import.meta.dirname, 'media', name))
/**
 * Ends the last line with a line break too, as text files usually do: `lines('node_modules',
 * 'dist')` gives `node_modules\ndist\n`. An empty string makes a blank line. Files that need other
 * line endings have to be written out as plain strings, as the invoices of `pico` are.
 */
const lines = (...text: string[]) => `${text.join('\n')}\n`

/** The first files of each bot's workspace, by the bot's name; the seeded chats speak of them. */
export const workspaceFiles: Record<string, Record<string, string | Uint8Array>> = {
  atlas: {
    'harbour/README.md': lines(
      '# Harbour',
      '',
      'Plans berths for ports with fewer than 200 of them.',
      '',
      '- `src/berths` finds a free berth for a vessel',
      '- `src/tariffs` says what the visit costs',
      '',
      '```sh',
      'npx vitest run',
      '```',
    ),
    'harbour/package.json': lines(
      '{',
      '  "name": "harbour",',
      '  "version": "4.2.0",',
      '  "type": "module"',
      '}',
    ),
    'harbour/src/berths/allocate.ts': lines(
      "import type { Berth, Timetable, Vessel } from './model'",
      '',
      '/** The shortest free berth that the vessel fits into, so that long ones stay free for long vessels. */',
      'export function allocate(timetable: Timetable, vessel: Vessel): Berth | undefined {',
      '  return timetable.berths',
      '    .filter((berth) => berth.length >= vessel.length && timetable.isFree(berth, vessel.stay))',
      '    .sort((a, b) => a.length - b.length)[0]',
      '}',
    ),
    'harbour/src/berths/model.ts': lines(
      'export interface Vessel {',
      '  name: string',
      '  length: number',
      '  stay: { from: Date; to: Date }',
      '}',
      '',
      'export interface Berth {',
      '  name: string',
      '  length: number',
      '}',
      '',
      'export interface Timetable {',
      '  berths: Berth[]',
      "  isFree(berth: Berth, stay: Vessel['stay']): boolean",
      '}',
    ),
    'harbour/test/berths.test.ts': lines(
      "test('allocates the next free berth', () => {",
      "  const timetable = timetableFor(new Date('2024-05-15T09:00:00Z'))",
      '  const berth = allocate(timetable, vessel({ length: 86 }))',
      "  expect(berth?.name).toBe('North 2')",
      '})',
    ),
    'harbour/.gitignore': lines('node_modules', 'dist'),
    'harbour/Dockerfile': lines(
      'FROM node:20-slim',
      'WORKDIR /app',
      'COPY . .',
      'CMD ["node", "dist/main.js"]',
    ),
    'harbour/docs/occupancy.svg': picture('occupancy.svg'),
  },
  mira: {
    'brand/quay.jpg': picture('quay.jpg'),
    'brand/occupancy.svg': picture('occupancy.svg'),
    'mails/tide-planner.html': lines(
      '<!doctype html>',
      '<h1>Tides and berths on one screen</h1>',
      '<p>From Thursday your berth plan shows the tide. <a href="#changes">What changes</a></p>',
      '<blockquote>We used to keep two plans. Now there is one.</blockquote>',
      '<hr />',
      '<h2 id="changes">What changes</h2>',
      '<ul>',
      '  <li>Berths that fall dry are marked.</li>',
      '  <li>The export has a new column, <code>low_water</code>.</li>',
      '</ul>',
    ),
    'press/fact-sheet.pdf': makePdf([
      'Harbour 4.2',
      'Berth planning for ports with fewer than 200 berths.',
      'In use in 41 ports around the Baltic and the North Sea.',
    ]),
    'press/release.docx': makeDocx(
      'Northwind brings the tide into the berth plan',
      [
        'Wismar, 14 May. From Thursday, harbour masters see in one plan which berth is free and how much water it has.',
        'The tide planner is part of Harbour 4.2 and costs nothing extra.',
      ],
      { text: 'More about the tide planner', href: 'https://northwind.test/tide-planner' },
    ),
    'mails/tide-planner.md': lines(
      '# Tides and berths on one screen',
      '',
      'From Thursday your berth plan shows the tide.',
    ),
    'brand/voice.md': lines('# How we write', '', '1. Say what changes for the reader.', '2. Then stop.'),
    'plans/spring.csv': lines(
      'week,channel,topic',
      '18,mail,Tide planner',
      '19,fair,Port days Wismar',
      '21,mail,Locks',
    ),
  },
  juno: {
    'finance/accruals.csv': lines(
      'account,supplier,currency,amount',
      '6815,Göteborg Pilot AB,SEK,184000',
      '6300,Kontor Nord,EUR,4200',
      '6640,Rhein Cloud,EUR,9870',
    ),
  },
  pico: {
    // Written as by a spreadsheet program: with a byte-order mark, and two characters at the end of each line.
    'exports/invoices.csv':
      '\uFEFFnumber;customer;amount\r\n2041;Hafen Wismar;1260\r\n2042;Marina Póvoa;1800\r\n',
    'customers.csv': lines('name;city;berths', 'Hafen Wismar;Wismar;84', 'Marina Póvoa;Póvoa de Varzim;120'),
  },
}
