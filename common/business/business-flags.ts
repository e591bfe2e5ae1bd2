/** What a business can switch on, by the field that holds it, in the order people read them. */
export const BUSINESS_FLAGS = {
  has_physical_products: 'physical products',
  has_digital_products: 'digital products',
  has_services: 'services',
  has_subscriptions: 'subscriptions',
  has_bookings: 'bookings',
  has_inventory: 'inventory tracking',
  has_shipping: 'shipping',
  has_digital_delivery: 'digital delivery',
  has_invoicing: 'invoicing',
  has_quotes: 'quotes',
  has_tipping: 'tipping',
  has_table_management: 'table management',
  has_loyalty_program: 'loyalty program',
  has_waitlist: 'waitlist',
} as const;
