/*
 * Finds the Lucide icon component for the icon name that an example carries as plain text.
 */
import { BookOpen, Brain, CalendarDays, ChartPie, Cpu, Globe, Lightbulb, Link2Off, Mail, MailOpen, MessagesSquare, NotebookPen, PenLine, Search, Target, TrendingDown, TrendingUp, Users, Sparkles } from '@lucide/vue'
import type { Component } from 'vue'

/**
 * A new icon needs both an import and an entry here. The keys must match the names in the examples
 * exactly, as the type accepts any string.
 */
const ICONS: Record<string, Component> = {
'book-open': BookOpen,
'brain': Brain,
'calendar-days': CalendarDays,
'chart-pie': ChartPie,
'cpu': Cpu,
'globe': Globe,
'lightbulb': Lightbulb,
'link-2-off': Link2Off,
'mail': Mail,
'mail-open': MailOpen,
'messages-square': MessagesSquare,
'notebook-pen': NotebookPen,
'pen-line': PenLine,
'search': Search,
'target': Target,
'trending-down': TrendingDown,
'trending-up': TrendingUp,
'users': Users,
}

/**
 * An unknown name gets the sparkles instead of leaving the card without a component.
 */
export const exampleIcon = (name: string) => ICONS[name] ?? Sparkles
