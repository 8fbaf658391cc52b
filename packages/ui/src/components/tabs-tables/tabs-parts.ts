/*
 * Pairs the tabs root and panel of reka-ui with slot names and layout classes.
 */
import { TabsContent as Content, TabsRoot } from 'reka-ui'
import { styledPart } from '../../lib/styled-part'

export const Tabs = styledPart('tabs', TabsRoot, 'flex min-w-0 flex-col gap-2')
export const TabsContent = styledPart('tabs-content', Content, 'min-w-0 flex-1 outline-hidden')
