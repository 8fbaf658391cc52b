/**
 * Writes a byte count in B, KB or MB, so 1536 becomes 1.5 KB.
 */
const KB = 1024

export function sizeLabel(bytes: number): string {
  if (bytes < KB) return `${bytes} B`
  // MB is the largest unit: 1024 MB stays 1024.0 MB.
  return bytes < KB * KB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / KB / KB).toFixed(1)} MB`
}
