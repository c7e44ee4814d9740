/** The ending that says what kind a file is, such as "png". A date, as in "매출 7.15", is none. */
export const endingOf = (name: string) => /[^\\/]\.(\d*[a-z][a-z\d]*)$/i.exec(name)?.[1]
