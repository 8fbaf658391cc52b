/*
 * Opens the screens as an owner: elena, unless a row names someone else.
 */
import { checkOpening } from './checks'
import { otherScreens, settingsScreens } from './table'

checkOpening([...settingsScreens, ...otherScreens], 'owner', 'elena')
