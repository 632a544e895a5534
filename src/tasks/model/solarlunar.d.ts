/** The package doesn't export its types. Declares only what is used here. */
declare module 'solarlunar' {
  const solarLunar: {
    /** -1 before 31 January 1900 and after 2100. */
    solar2lunar(
      year?: number,
      month?: number,
      day?: number,
    ): { lYear: number; lMonth: number; lDay: number; isLeap: boolean } | -1
  }
  export default solarLunar
}
