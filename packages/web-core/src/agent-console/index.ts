/** What the owner's pages about agents work out from the records that they read. */
