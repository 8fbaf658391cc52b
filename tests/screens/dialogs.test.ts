/*
 * Opens each listed dialog and checks that none of its controls is covered.
 */
import { checkDialogs } from './checks'
import { dialogs } from './dialogs'

checkDialogs(dialogs)
