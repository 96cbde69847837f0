declare module '*.wasm' {
  /** The address the file is served under. */
  const url: string;
  export default url;
}
