/*
 * Puts the settings screens through failing reads and the recovery by Retry.
 */
import { checkFailing } from './checks'
import { settingsScreens } from './table'

checkFailing(settingsScreens)
