/** Small rules on sessions, lists and titles that the chat store and several screens share. */
import { notBuiltYet } from './chat/not-built-yet'
import type { SessionSummary } from './chat/types'

/** Newest first. */
export function sortByRecency<Session extends SessionSummary>(sessions: readonly Session[]): Session[] {
  return notBuiltYet('sortByRecency', sessions)
}

/** Changes the list, which is in ascending order of its ids, and answers it. */
export function upsertById<Item extends { id: number }>(items: Item[], item: Item): Item[] {
  return notBuiltYet('upsertById', items, item)
}

export function normalizedSessionMode(session: SessionSummary): string {
  return notBuiltYet('normalizedSessionMode', session)
}

export function normalizedRuntimeType(session: SessionSummary): string {
  return notBuiltYet('normalizedRuntimeType', session)
}

export function isAgentRuntimeType(runtimeType: string): boolean {
  return notBuiltYet('isAgentRuntimeType', runtimeType)
}

export function routeConversationLabel(session: SessionSummary | null | undefined): string {
  return notBuiltYet('routeConversationLabel', session)
}

export function latestOutputLine(outputTail: string | undefined): string {
  return notBuiltYet('latestOutputLine', outputTail)
}

export function stripMarkdownForTitle(text: string): string {
  return notBuiltYet('stripMarkdownForTitle', text)
}

/** The title of a new chat until the server has one. */
export function provisionalSessionTitle(text: string): string {
  return notBuiltYet('provisionalSessionTitle', text)
}
