/**
 * Must follow 0010, which copies customer_stock into material_stock before this drop.
 */
export default `
DROP TABLE customer_stock;
`;
