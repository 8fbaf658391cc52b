import {
  BookOpen,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  Columns2,
  ExternalLink,
  Gauge,
  Globe,
  Info,
  Mail,
  PanelLeftClose,
  PanelLeftOpen,
  Paperclip,
  Plus,
  Rows2,
  Terminal,
} from '@lucide/vue'
import * as glyphs from './glyphs'
import { withStroke, withUiStroke } from './with-ui-stroke'

export { withUiStroke }
export { default as CopyConnectedIcon } from './CopyConnectedIcon.vue'

export const SettingsIcon = /* @__PURE__ */ withUiStroke(glyphs.Settings)
export const ConnectorIcon = /* @__PURE__ */ withUiStroke(glyphs.Connector)
export const UploadIcon = /* @__PURE__ */ withUiStroke(Paperclip)
export const UpdateIcon = /* @__PURE__ */ withUiStroke(glyphs.Update)
export const CloudIcon = /* @__PURE__ */ withUiStroke(glyphs.Cloud)
export const ComputerIcon = /* @__PURE__ */ withUiStroke(glyphs.Computer)
export const ShortcutIcon = /* @__PURE__ */ withUiStroke(glyphs.Shortcut)
export const UpgradeIcon = /* @__PURE__ */ withUiStroke(glyphs.Upgrade)
export const TerminalIcon = /* @__PURE__ */ withUiStroke(Terminal)
export const BrowserIcon = /* @__PURE__ */ withUiStroke(Globe)
export const SplitRightIcon = /* @__PURE__ */ withUiStroke(Columns2)
export const SplitDownIcon = /* @__PURE__ */ withUiStroke(Rows2)
export const AddIcon = /* @__PURE__ */ withUiStroke(Plus)
export const ExpandIcon = /* @__PURE__ */ withUiStroke(ChevronDown)
export const BackIcon = /* @__PURE__ */ withUiStroke(ChevronLeft)
export const ForwardIcon = /* @__PURE__ */ withUiStroke(ChevronRight)
export const SidebarOpenIcon = /* @__PURE__ */ withUiStroke(PanelLeftOpen)
export const SidebarCloseIcon = /* @__PURE__ */ withUiStroke(PanelLeftClose)
export const OpenInTabIcon = /* @__PURE__ */ withUiStroke(ExternalLink)
export const UsageIcon = /* @__PURE__ */ withUiStroke(Gauge)
export const SupportIcon = /* @__PURE__ */ withUiStroke(BookOpen)
export const FeedbackIcon = /* @__PURE__ */ withUiStroke(Mail)
export const InfoIcon = /* @__PURE__ */ withUiStroke(Info)
export const LogoutIcon = /* @__PURE__ */ withUiStroke(glyphs.Logout)
export const ErrorIcon = /* @__PURE__ */ withStroke(glyphs.ErrorGlyph, 2)
