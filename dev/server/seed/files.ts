const lines = (...text: string[]) => `${text.join('\n')}\n`

/** The first files of each bot's workspace, by the bot's name; the seeded chats speak of them. */
export const workspaceFiles: Record<string, Record<string, string>> = {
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
  },
  mira: {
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
    'customers.csv': lines('name;city;berths', 'Hafen Wismar;Wismar;84', 'Marina Póvoa;Póvoa de Varzim;120'),
  },
}
