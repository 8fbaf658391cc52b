/*
 * Puts the remaining pages, columns and panes through failing reads, too.
 */
import { checkFailing } from './checks'
import { otherScreens } from './table'

checkFailing(otherScreens)
