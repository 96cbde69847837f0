// Tells a price that the list of an object had from one that was agreed on for a single record.
export default `
ALTER TABLE object_works ADD COLUMN listed_prices text;
`;
