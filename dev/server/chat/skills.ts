/*
 * A fixed list of skills and a lookup that guards it: a name has to be in the list and enabled
 * before the caller gets anything back.
 */
import type { RequestedSkill } from '@/store/chat/types'
import { Failure } from '../core/failure'

/** The skills of every bot in the seeded team. */
export const skills: (RequestedSkill & { state: 'enabled' | 'disabled' })[] = [
  {
    name: 'release-notes',
    display_name: 'Release notes',
    description: 'Turns commits into notes that customers understand',
    source_kind: 'workspace',
    state: 'enabled',
  },
  {
    name: 'harbour-mail',
    display_name: 'Mail to harbours',
    description: 'Writes to harbour masters: short, concrete, without marketing',
    source_kind: 'workspace',
    state: 'enabled',
  },
  {
    name: 'invoice-check',
    display_name: 'Invoice check',
    description: 'Compares an invoice with the tariff of the port',
    source_kind: 'registry',
    state: 'enabled',
  },
  {
    name: 'tide-tables',
    display_name: 'Tide tables',
    description: 'Reads tide tables and says when a ship can pass',
    source_kind: 'builtin',
    state: 'disabled',
  },
]

/** The skill, when a chat may use it. */
export function skillNamed(name: string) {
  const skill = skills.find((item) => item.name === name)
  // An unknown name fails with 404 and a known but disabled one with 409, so the caller can tell
  // them apart: `tide-tables` ends in the 409.
  if (!skill) throw new Failure(404, 'slash.skill_not_found')
  if (skill.state === 'disabled') throw new Failure(409, 'slash.skill_disabled')
  // Only the naming fields leave here; description, source kind and state are not passed on.
  return { name: skill.name, display_name: skill.display_name }
}
