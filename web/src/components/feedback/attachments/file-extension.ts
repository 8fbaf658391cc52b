/** The badge of a file's card; empty for names such as "Makefile" or ".env". */
export const fileExtension = (name: string) => /.\.([^.]+)$/s.exec(name)?.[1]?.toUpperCase() ?? ''
